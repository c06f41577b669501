/*
 * Pins the content rules from both sides: one table lists texts that a type must accept, the other
 * texts that it must refuse, with the exact message. Each row is one test that sends its contents
 * through validateArtifactContent, so the checks shared by the types run before the type's own.
 * Because the first broken rule throws, a refused sample has to satisfy the rules that come before
 * the one it is meant to break.
 */
import { expect, test } from 'vitest';
import type { ArtifactType } from '#bridge';
import { validateArtifactContent } from './content-rules';

const NAMESPACE = 'xmlns="http://www.w3.org/2000/svg"';
/**
 * Starts from a small chart that passes and lets a case override single fields. The base must stay
 * valid, or a refusal case could trip over another field than the one it changes.
 */
const chart = (changes?: object) => JSON.stringify({ type: 'bar', data: [{}], xKey: 'x', yKeys: ['y'], ...changes });
const column = { key: 'a', label: 'A' };
/**
 * Empty `rows` are valid, unlike empty `data` in a chart, so the column cases need no row.
 */
const table = (changes?: object) => JSON.stringify({ columns: [column], rows: [], ...changes });

// Several samples sit right at a limit: 'é' takes two bytes in UTF-8, so 262,144 of them make
// exactly 524,288 bytes, the cap. The markdown row may hold an external script because that type
// has no rule beyond the shared checks. The chart row reaches 5000 rows and 20 series at once, and
// its unknown field is ignored.
test.each<[ArtifactType, string, string[]]>([
  ['markdown', 'any text up to the cap', ['é'.repeat(262_144), '<script src="https://example.com">']],
  ['mermaid', 'known diagrams', ['---\ntitle: T\n---\nflowchart LR', ' STATEDIAGRAM-v2', 'C4Context', 'pie\n%% note']],
  ['chart', 'up to its limits', [chart({ data: Array(5000).fill({}), yKeys: Array(20).fill('y'), extra: 1 })]],
  ['table', 'no rows or scalar cells', [table(), table({ rows: [{}, { a: null }, { a: 0 }, { a: false }] })]],
  ['svg', 'standard namespaces', [`<svg ${NAMESPACE} xmlns:x-link='http://www.w3.org/1999/xlink'/>`]],
  ['html', 'inline code and pictures', ['<script>a.src = 1</script><b onclick="a()">', `<svg ${NAMESPACE}/>`]],
  [
    'jsx',
    'pictures and longer names',
    ['fetchRows()', `<svg ${NAMESPACE} xmlnsXlink="http://www.w3.org/1999/xlink"/>`],
  ],
])('%s takes %s', (type, _name, contents) => {
  for (const content of contents) expect(() => validateArtifactContent(type, content)).not.toThrow();
});

// One byte over the cap, 262,144 × 2 + 1 = 524,289, is refused, which shows that bytes are counted
// and not characters. `graphs` fails because a diagram name must end at a word boundary, and
// `profile: x` because the URL pattern finds `file:` inside it. The SVG samples check that a
// namespace exempts only its own start: a host that merely begins like the known one, or an
// address elsewhere in the tag, is still found.
test.each<[ArtifactType, string, string[]]>([
  ['code', 'artifact content is required', [' \n']],
  ['code', 'artifact content contains a NUL byte', ['a\0']],
  ['code', 'artifact content exceeds 524288 bytes (got 524289)', ['é'.repeat(262_144) + 'a']],
  ['mermaid', 'mermaid init directives are not allowed', ['%% {init: {}}%%\ngraph TD']],
  ['mermaid', 'mermaid content must start with a supported diagram declaration', ['graphs', '---\na\n---\nb']],
  ['mermaid', 'mermaid click directives are not allowed', ['graph TD\n  CLICK a b', 'graph TD\n\u00a0click a b']],
  ['mermaid', 'mermaid external URLs are not allowed', ['graph TD\na[HTTPS://b]', 'graph TD\na[profile: x]']],
  ['chart', 'chart content must be valid JSON', ['{']],
  ['chart', 'chart content must be a JSON object', ['[]', 'null']],
  ['chart', 'chart type must be bar, line, area, pie, or scatter', [chart({ type: 'radar' })]],
  ['chart', 'chart data must contain 1 to 5000 rows', [chart({ data: [] }), chart({ data: Array(5001).fill({}) })]],
  ['chart', 'chart rows must be JSON objects', [chart({ data: [[]] })]],
  ['chart', 'chart xKey is required', [chart({ xKey: '' })]],
  [
    'chart',
    'chart yKeys must contain 1 to 20 non-empty strings',
    [chart({ yKeys: [''] }), chart({ yKeys: Array(21).fill('y') })],
  ],
  ['table', 'table columns must contain 1 to 50 entries', [table({ columns: Array(51).fill(column) })]],
  ['table', 'table columns must be objects', [table({ columns: ['a'] })]],
  ['table', 'table column key is required', [table({ columns: [{}] })]],
  ['table', 'table column label is required', [table({ columns: [{ key: 'a' }] })]],
  ['table', 'duplicate table column key: a', [table({ columns: [column, column] })]],
  ['table', 'table rows must be an array with at most 5000 entries', [table({ rows: Array(5001).fill({}) })]],
  ['table', 'table rows must be objects', [table({ rows: [null] })]],
  ['table', 'table row contains unknown column: b', [table({ rows: [{ b: 1 }] })]],
  ['table', 'table cells must be scalar JSON values', [table({ rows: [{ a: {} }] })]],
  ['svg', 'SVG content must start with an <svg> element', ['<div><svg/></div>']],
  ['svg', 'SVG scripts and embedded documents are not allowed', ['<svg>< foreignobject/></svg>']],
  ['svg', 'SVG event-handler attributes are not allowed', ['<svg onclick ="a()"/>']],
  [
    'svg',
    'SVG external URLs are not allowed',
    [
      `<svg ${NAMESPACE}><image href="http://www.w3.org/a.png"/></svg>`,
      '<svg xmlns="http://www.w3.org.example.com/"/>',
      `<svg id='xmlns="http://www.w3.org/'><image href=http://example.com id='"'/></svg>`,
    ],
  ],
  ['html', 'HTML embedded documents and document-policy overrides are not allowed', ['<META charset="utf-8">']],
  ['html', 'external HTML scripts are not allowed', ['<script></script><script defer\nSRC = "a.js">']],
  ['html', 'HTML external URLs are not allowed', ['<a href="javascript:a()">', '<a href="data:text/html,a">']],
  [
    'jsx',
    'JSX imports and require calls are not allowed',
    ['a\n  import b from "b"', '\uFEFFimport a', 'require ("a")'],
  ],
  [
    'react',
    'JSX network, navigation, worker, and host APIs are not allowed',
    ['fetch(a)', 'new XMLHttpRequest()', 'window.opener', 'window.location.href', 'location = a', 'process.env'],
  ],
  ['jsx', 'JSX external URLs are not allowed', ['<img src="ftp://a"/>']],
])('%s: %s', (type, message, contents) => {
  // Given an Error, toThrow wants the whole message to be equal; a plain string would also match a
  // longer message that contains it.
  for (const content of contents) expect(() => validateArtifactContent(type, content)).toThrow(new Error(message));
});
