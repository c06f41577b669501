/*
 * Checks the pure rules behind the connector, plugin and skill forms, with no component or store
 * involved. Most cases are tables of input and expected result, and the matcher chosen for each
 * decides how exact the comparison is.
 */
import { expect, test } from 'vitest';
import { pastedConnector } from './connectors/pasted-connector';
import { canOpenMcpResourceExternally, classifyMcpResourceContent } from './connectors/presentation';
import { pastedManifest } from './plugins/pasted-manifest';
import { generatePreview, INITIAL, skillInputOf, withAllowedTool } from './skills/skill-draft';

// A lone server takes its key as `id` unless it has an `id` of its own, and keys beside
// `mcpServers` are dropped. JSON without that wrapper passes through as it is, even an array.
test.each([
  ['{"mcpServers": {"a": {"url": "u"}}, "b": 1}', { value: { id: 'a', url: 'u' } }],
  ['{"mcpServers": {"a": {"id": "b"}}}', { value: { id: 'b' } }],
  ['{"mcpServers": {"a": {}, "b": {}}}', { error: 'JSON paste supports one server at a time' }],
  ['{"mcpServers": null}', { error: 'mcpServers object is empty' }],
  ['[1]', { value: [1] }],
  ['{', { error: expect.stringMatching(/^Not valid JSON: ./) }],
])('the pasted connector %s', (text, read) => {
  expect(pastedConnector(text)).toEqual(read);
});

test.each([
  ['{"id": "a", "more": 1, "files": null}', { value: { manifest: { id: 'a', more: 1 } } }],
  ['null', { error: 'Manifest must be a JSON object' }],
  ['42', { error: 'Manifest must be a JSON object' }],
])('the pasted manifest %s', (text, read) => {
  // `toEqual` ignores undefined properties, so the first case passes although the result also
  // carries `files: undefined`.
  expect(pastedManifest(text)).toEqual(read);
});

// The MIME type is compared trimmed and in lower case, and SVG yields metadata, not an image. Ten
// base64 characters stand for 10 × 3 / 4 = 7.5 bytes, rounded down to 7.
test.each([
  [{ text: '' }, { kind: 'text', text: '' }],
  [{ mimeType: ' IMAGE/PNG ', blob: 'AAAA' }, { dataUrl: 'data:image/png;base64,AAAA' }],
  [{ mimeType: 'image/svg+xml', blob: 'AAAA' }, { kind: 'metadata' }],
  [{ blob: 'A'.repeat(10) }, { mimeType: 'application/octet-stream', byteEstimate: 7 }],
])('the resource content %j', (content, item) => {
  // `toMatchObject` checks only the properties that a case names.
  expect(classifyMcpResourceContent({ uri: 'note:1', ...content })).toMatchObject(item);
});

test('only web addresses without credentials open outside', () => {
  const uris = ['https://a.test/x', 'http://a.test', 'https://me@a.test', 'file:///etc/passwd', 'no address'];
  // The two addresses expected to pass must stay first in the list.
  expect(uris.filter(canOpenMcpResourceExternally)).toEqual(uris.slice(0, 2));
});

test('the preview shows a skill as it was typed, and what is sent is trimmed', () => {
  const typed = { name: ' a ', description: 'Say "hi"\nnow', content: 'Text\n', allowedToolsText: 'x, y\n\n' };
  const draft = { ...INITIAL, ...typed, model: ' ', autoInvoke: false, scaffoldReference: true };
  expect(generatePreview(draft)).toBe(
    '---\nname:  a \ndescription: "Say \\"hi\\"\\nnow"\nallowedTools:\n  - x\n  - y\nmodel:  \nautoInvoke: false\n---\n\nText\n',
  );
  expect(generatePreview({ ...INITIAL, content: '' })).toBe('---\nname: untitled-skill\n---\n\n');
  // `toStrictEqual` also fails on keys that are present but undefined, so this proves that the
  // blank `model` is left out altogether. `scaffoldReference` turns false because `directoryMode`
  // is false.
  expect(skillInputOf(draft)).toStrictEqual({
    name: 'a',
    description: typed.description,
    content: 'Text',
    autoInvoke: false,
    allowedTools: ['x', 'y'],
    directoryMode: false,
    scaffoldReference: false,
  });
  // "y" is already listed, so the text keeps its commas. Adding "z" rewrites it with one tool per
  // line.
  expect(['y', 'z'].map((tool) => withAllowedTool('x, y', tool))).toEqual(['x, y', 'x\ny\nz']);
});
