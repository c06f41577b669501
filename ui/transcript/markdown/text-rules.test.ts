/*
 * Checks the text rules behind the Markdown view as plain functions, without a page: finding paths
 * in prose, reading link targets, telling the artifact type of a code block and cutting answers
 * into blocks. Each table row is one case, with the input first and the expected result after it.
 */
import { expect, test } from 'vitest';
import { detectArtifactType } from './artifact-type';
import { autolinkText, parseFileLink } from './file-links';
import { finishedBlocks, streamedBlocks } from './streamed-blocks';

// A row with one entry expects its text back unchanged, that is, without any link. The last one is
// a path of 604 characters, which stays text.
test.each([
  ['see src/app.py:42 now', 'see [src/app.py@42] now'],
  ['notes.mdx, ./a/b.md, ../c.py:3, @scope/pkg/a.ts', '[notes.mdx], [./a/b.md], [../c.py@3], [@scope/pkg/a.ts]'],
  ['src/app.py:42.', '[src/app.py]:42.'],
  ['I edited src/app.py.'],
  ['app.py.bak and notes.txt'],
  ['C:\\src\\app.py'],
  ['ftp://a.b/c-d.ts'],
  [`${'a/'.repeat(300)}b.ts`],
])('paths in prose: %s', (text, expected = text) => {
  // Writes a found path as `[path@line]`, so that one string shows both where the links are and
  // what lies between them.
  const shown = autolinkText(text).map((part) =>
    part.kind === 'text' ? part.value : `[${part.path}${part.line ? `@${part.line}` : ''}]`,
  );
  expect(shown.join('')).toBe(expected);
});

test.each([
  ['main.py#L10', { path: 'main.py', line: 10 }],
  ['main.py:42', { path: 'main.py', line: 42 }],
  ['main.py:0', { path: 'main.py' }],
  ['my%20notes.md', { path: 'my notes.md' }],
  ['100%.md', { path: '100%.md' }],
  ['C:%5Csrc%5Ca.ts:3', { path: 'C:\\src\\a.ts', line: 3 }],
  ['file:///C:/x.ts#L2', { path: 'C:/x.ts', line: 2 }],
  ['file://localhost/etc/x', { path: '/etc/x' }],
  ...['', '#section', '//host/a.ts', 'file://host/a', 'mailto:a@b.c', 'javascript:a.b:1', ':12'].map(
    (target): [string, undefined] => [target, undefined],
  ),
])('the link target "%s"', (target, expected) => {
  expect(parseFileLink(target)).toEqual(expected);
});

// The label alone does not decide: `return <App/>` counts as JSX under `typescript` but not under
// `js`.
test.each([
  ['tsx', 'const a = 1', 'jsx'],
  ['svg', '<svg/>', 'svg'],
  ['xml', '\n <!DOCTYPE html>', 'html'],
  ['typescript', 'return <App/>', 'jsx'],
  ['javascript', 'render(<App a="1"></App>)', 'jsx'],
  ['js', 'return <App/>', undefined],
  ['typescript', 'let a: Promise<Response> = get("</p>")', undefined],
  ['typescript', 'const same = <T>(a: T) => a', undefined],
])('a block of %s with %j', (language, code, expected) => {
  expect(detectArtifactType(code, language)).toBe(expected);
});

// The expected blocks joined together are the input, so a passing row also proves that cutting
// loses no character.
test.each([
  [['One\n\n', 'Two\nlines\n\n', 'Three']],
  [['```js\na\n\nb\n```\n\n', 'After']],
  [['````md\n```\n\nb\n````\n\n', 'After']],
  [['```not a fence```\n\n', 'After']],
  [['Steps\n\n', '1. a\n\n   more\n\n2. b\n\n', 'After']],
  [['- ```js\n  a\n  ```\n\n', 'After']],
])('a streaming answer is cut into %j', (texts) => {
  expect(streamedBlocks(texts.join('')).map(({ text }) => text)).toEqual(texts);
});

test.each([
  ['code with an empty line', '```py\nif a[0]:\n\n<b>\n```', true],
  ['a list with code', '1. Run\n\n   ```sh\n   ls\n   ```\n\n2. Read', true],
  ['code that was cut off', '```py\nif a:', true],
  ['a reference', '[docs]: https://example.com', false],
  ['a footnote', '[^1]: Source', false],
  ['a comment', '<!--\n\n# hidden\n\n-->', false],
  ['a fence that its list item ends', '- a\n  ```\n\n```\na\n\nb\n```\n```', false],
  ['a quoted fence inside code', '```\n> ```\n\n# no heading\n> ```\n```', false],
  ['a very long list', '1. item\n\n'.repeat(500), false],
])('a long finished answer keeps its blocks only where that is safe: %s', (_, part, keeps) => {
  // The 800 paragraphs of 14 characters make 11,200, above the limit of 10,000 under which an
  // answer stays whole. So the added part alone decides. The list of 500 items has 4,500
  // characters and passes the 4,000 at which a list is cut.
  expect(finishedBlocks(`${'A paragraph.\n\n'.repeat(800)}${part}\n\nThe end`).length > 1).toBe(keeps);
});
