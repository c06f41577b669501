/*
 * Checks both labels and the route for each pair of name and MIME type. `Page.HTM` is routed by
 * its name although its type is plain text, and `logo.`, whose extension is empty, falls back to
 * its type.
 */
import { expect, test } from 'vitest';
import { documentKindLabel, extensionLabel, routeArtifactType } from './file-kinds';

test.each([
  ['notes', 'text/markdown', ['Document', 'MD', 'markdown']],
  ['report.csv', 'text/csv', ['Spreadsheet', 'CSV', undefined]],
  ['README', 'application/octet-stream', ['File', 'OCTET-STREAM', undefined]],
  ['Page.HTM', 'text/plain', ['Text file', 'HTM', 'html']],
  ['logo.', 'image/SVG+xml', ['Vector image', 'SVG+XML', 'svg']],
  ['a', '', ['File', 'FILE', undefined]],
])('%s of the type "%s"', (name, mimeType, expected) => {
  const doc = { name, mimeType };
  expect([documentKindLabel(doc), extensionLabel(doc), routeArtifactType(doc)]).toEqual(expected);
});
