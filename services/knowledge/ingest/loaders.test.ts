/*
 * Runs `loadDocument` and `loadFromBuffer` on real bytes and checks the text, the MIME type and
 * the messages of refusal. Most cases go through `load`, which writes a file into the test
 * desktop's data folder and reads it back by its path, so the extension takes part in the choice
 * of loader.
 */
import { truncateSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { useDesktop } from '#tests/desktop';
import { docxOf, docxParagraph, pdfOf } from '#tests/documents';
import { writeFiles } from '#tests/temp';
import { loadDocument, loadFromBuffer } from './loaders';

const desktop = useDesktop();
const x = (length: number) => 'x'.repeat(length);

function load(name: string, content: string | Buffer) {
  writeFiles(desktop.userData, { [name]: content });
  return loadDocument(join(desktop.userData, name));
}

/**
 * It ends in `/Root` because it takes the place of that key, which has to stay in the file. The
 * detour over latin1 maps each byte to one character and back, so the other bytes stay as they
 * were.
 */
const ENCRYPTION = `/Encrypt<</Filter/Standard/V 1/R 2/O(${x(32)})/U(${x(32)})/P -4>>/ID[(a)(a)]/Root`;
const lockedPdf = Buffer.from(
  pdfOf([['a']])
    .toString('latin1')
    .replace('/Root', ENCRYPTION),
  'latin1',
);

// Two cases sit right on a limit: the NUL of late.py is at offset 4096, one past the bytes that
// are looked at, and the pages of Report.PDF have 40 + 0 + 60 = 100 characters, just enough.
test.each([
  ['Notes.MD', '\uFEFFcafé', 'text/markdown', ['\uFEFFcafé']],
  ['old.txt', Buffer.from([0x93, 0xe9, 0x80, 0x94]), 'text/plain', ['“é€”']],
  ['server.log', 'started', 'text/plain', ['started']],
  ['late.py', `${x(4096)}\0`, 'text/x-python', [`${x(4096)}\0`]],
  ['Report.PDF', pdfOf([['Hello', x(34)], [], [x(60)]]), 'application/pdf', [`Hello ${x(34)}`, '', x(60)]],
  ['a.docx', await docxOf(docxParagraph('a&#13;b') + docxParagraph('c')), 'wordprocessingml', ['a\nb\n\nc\n\n']],
])('%s is loaded', async (name, content, mime, texts) => {
  const loaded = await load(name, content);
  expect(loaded.mime).toContain(mime);
  expect(loaded.parts.map(({ text }) => text)).toEqual(texts);
});

test.each([
  ['a.txt', 'ab\0', 'File appears binary (NUL byte at offset 2): '],
  ['program', 'ab\0', 'Unsupported document extension: (none)'],
  [
    'scan.pdf',
    pdfOf([[x(40)], [], [x(59)]]),
    'PDF appears scanned (no extractable text — only 99 chars across 3 pages)',
  ],
  ['locked.pdf', lockedPdf, 'PDF is encrypted'],
  ['broken.pdf', 'no PDF', 'PDF parse failed: '],
  ['broken.docx', 'no archive', 'DOCX parse failed: '],
])('%s is refused', async (name, content, message) => {
  await expect(load(name, content)).rejects.toThrow(message);
});

// Each euro sign takes three bytes, and 262,144 is not a multiple of three, so the first piece to
// be decoded ends inside a character.
test('no character of a long text is torn apart', async () => {
  const text = '€'.repeat(400_000);
  expect((await load('a.txt', text)).parts[0]?.text === text).toBe(true);
});

// `truncateSync` lengthens the file with zero bytes to one byte over the limit. The buffer is all
// zeros too, so its message shows that the size is tested before the NUL bytes.
test('text has a size limit', async () => {
  const path = join(desktop.userData, 'a.txt');
  await load('a.txt', x(4096));
  truncateSync(path, 26_214_401);
  await expect(loadDocument(path)).rejects.toThrow('File exceeds 26214400 bytes (got 26214401).');
  await expect(loadFromBuffer('a', Buffer.alloc(26_214_401))).rejects.toThrow('Buffer exceeds 26214400 bytes');
});
