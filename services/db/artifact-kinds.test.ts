/*
 * Checks how a document's MIME type and file name decide its artifact type, and which sandbox
 * policy the types get.
 */
import { expect, test } from 'vitest';
import { ARTIFACT_TYPES, inferArtifactType, sandboxPolicyForType } from './artifact-kinds';

// The first rule that matches wins: `notes.md` is markdown despite its HTML type, while `page.js`
// is html because that rule comes before the one for code.
test.each([
  ['text/html', 'notes.md', 'markdown'],
  ['TEXT/HTML', 'page.js', 'html'],
  ['text/plain', 'logo.SVG', 'svg'],
  ['application/octet-stream', 'Main.CPP', 'code'],
  ['text/plain', 'view.mjsx', 'code'],
  ['text/x-markdown', 'readme.txt', 'code'],
  ['application/json', 'data.json', 'document'],
  ['application/pdf', '', 'document'],
])('a document of type %s named "%s" becomes %s', (mimeType, name, type) => {
  expect(inferArtifactType(mimeType, name)).toBe(type);
});

test('only pages and views are interactive, and only drawings are static', () => {
  const typesWith = (policy: string) => ARTIFACT_TYPES.filter((type) => sandboxPolicyForType(type) === policy);
  expect(typesWith('strict-interactive')).toEqual(['html', 'jsx', 'react']);
  expect(typesWith('strict-static')).toEqual(['mermaid', 'chart', 'svg']);
});
