/*
 * Runs whole patches against real files in a fresh temporary folder and compares the answer and
 * the files left on disk. The tables cover single updates and refused patches. The tests after
 * them cover the undo of a half-written patch, a file that changes between reading and writing,
 * and links that lead out of the workspace or into it.
 */
import {
  chmodSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { confineToWorkspace } from '#services/exec';
import { tempFolder } from '#tests/temp';
import { executeApplyPatch } from './apply';

let root: string;
beforeEach(() => {
  root = tempFolder();
});

const envelope = (body: string) => `*** Begin Patch\n${body}\n*** End Patch`;
/**
 * Joins the blocks into one patch, so that several directives succeed or fail together.
 */
const apply = (...blocks: string[]) => executeApplyPatch({ patch: envelope(blocks.join('\n')) }, root).result;
const write = (name: string, content: string | Buffer) => writeFileSync(join(root, name), content);
const read = (name: string) => readFileSync(join(root, name), 'utf8');

// Each row holds a name, the file before, the hunks and the file after. In "an empty line as
// context" the hunk looks for "a" and then an empty line, so it passes over the first "a", which
// "b" follows. In "200,000 new lines" the replacement has 200,002 lines and goes in by 21 splices.
// In "an anchor below the block" nothing matches from "g()" down, so the search starts again at
// the top. "./f" and "f" are one file, and its second block goes on from the text of the first.
test.each([
  ['CR LF line ends', 'one\r\ntwo\r\n', ' one\n-two\n+2', 'one\r\n2\r\n'],
  ['CR LF without a last line end', 'one\r\ntwo', '+three', 'one\r\ntwo\r\nthree'],
  ['CR LF, the last line removed', 'one\r\ntwo', '-two', 'one'],
  ['mixed line ends', 'a\nb\r\nc\n', ' b\n-c\n+d', 'a\nb\r\nd\n'],
  ['other separators', 'a\u2028b\n\f\nc\rd\nx', '-x\n+y', 'a\u2028b\n\f\nc\rd\ny'],
  ['a byte-order mark', '\uFEFFone\n', '+zero\n one', '\uFEFFzero\none\n'],
  ['an empty file', '', '+x', 'x\n'],
  ['the only line removed', 'a\n', '-a', ''],
  ['an empty line as context', 'a\nb\na\n\n', '-a\n+c\n', 'a\nb\nc\n\n'],
  ['a run of equal lines', 'a\na\na\nb\n', ' a\n a\n-b', 'a\na\na\n'],
  ['200,000 new lines', 'a\nz\n', ` a\n${'+x\n'.repeat(200_000)}+y`, `a\n${'x\n'.repeat(200_000)}y\nz\n`],
  ['an anchor', 'f()\nx\ng()\nx\n', '@@ g(\n-x\n+y', 'f()\nx\ng()\ny\n'],
  ['an anchor below the block', 'x\ng()\n', '@@ g(\n-x\n+y', 'y\ng()\n'],
  ['hunks that build on each other', 'a\n', '@@ nowhere\n-a\n+b\n@@\n@@\n-b\n+c', 'c\n'],
  ['two blocks for one file', 'a\n', '-a\n+b\n*** Update File: ./f\n-b\n+c', 'c\n'],
])('an update: %s', (_, before, hunks, after) => {
  write('f', before);
  expect(apply('*** Update File: f', hunks)).toMatch(/^Applied/);
  expect(read('f')).toBe(after);
});

// The rows go from envelope errors to errors of single files. An update of "n" after its add is
// refused because every path is checked against the disk before anything is written. An update of
// "f" after its delete passes that check and fails in the planning. In the last row the first hunk
// fits and the second does not, and the add before it must leave no file.
test.each([
  [' ', 'patch is required and must be a non-empty string'],
  ['*** Begin Patch \n', 'expected "*** Begin Patch" header, found: "*** Begin Patch "'],
  ['\r\n*** Begin Patch\r\n ', 'missing "*** End Patch" footer'],
  [`${envelope('')}\nbye`, 'expected "*** End Patch" footer, found trailing content: "bye"'],
  [envelope(' '), 'patch contains no file operations'],
  [envelope('\n*** Add File:  '), 'Add File directive missing path at body line 2'],
  [envelope('*** Add File: n\n '), 'Add File "n": every content line must start with "+"; got " " at body line 2'],
  [
    envelope('*** Update File: f\n@ x'),
    'Update File "f": unexpected line prefix "@" at body line 2; expected "+", "-", " ", or "@@"',
  ],
  [envelope('*** Update File: f\n@@ x'), 'Update File "f": no hunks found'],
  [envelope('*** Delete File: f\n-a'), 'unrecognized directive at body line 2: "-a"'],
  [envelope('*** Add File: n\n*** Move to: m'), 'unrecognized directive at body line 2: "*** Move to: m"'],
  [envelope('*** Add File: a\\..\\n'), 'path "a\\..\\n" escapes the workspace root or is invalid'],
  [envelope('*** Add File: /etc/n'), 'path "/etc/n" escapes the workspace root or is invalid'],
  [envelope('*** Add File: f'), 'Add File "f": file already exists'],
  [envelope('*** Add File: n\n*** Update File: n\n+x'), 'Update File "n": file does not exist'],
  [envelope('*** Delete File: f\n*** Update File: f\n+x'), 'Update File "f": file does not exist'],
  [envelope('*** Delete File: folder'), 'Delete File "folder": not a regular file'],
  [envelope('*** Update File: latin\n+x'), 'Update File "latin": file is not valid UTF-8 text'],
  [envelope('*** Add File: n\n*** Update File: f\n-a\n@@\n-z'), 'patch did not apply at hunk 2'],
])('%j is refused and changes nothing', (patch, error) => {
  write('f', 'a\n');
  // In Latin-1 the "é" is the single byte 0xE9, which is not valid UTF-8 before a line feed.
  write('latin', Buffer.from('café\n', 'latin1'));
  mkdirSync(join(root, 'folder'));
  expect(executeApplyPatch({ patch }, root).result).toBe(`Error: ${error}`);
  // The listing would show a file "n" that a refused patch had left behind.
  expect([readdirSync(root), read('f')]).toEqual([['f', 'folder', 'latin'], 'a\n']);
});

test('a write that fails takes back everything before it', () => {
  write('changed', '\uFEFFa\n');
  write('script', 'run\n');
  chmodSync(join(root, 'script'), 0o755);
  symlinkSync('nowhere', join(root, 'link'));
  // The last block needs a folder where the block before it has just made a file. That shows only
  // while writing, when four changes are already done.
  const result = apply(
    '*** Update File: changed\n-a\n+b',
    '*** Delete File: script',
    '*** Delete File: link',
    '*** Add File: new/deep/file\n+x',
    '*** Add File: new/deep/file/below\n+x',
  );
  // No full stop may follow, since the note about an incomplete undo would begin with one.
  expect(result).toMatch(/^Error: (EEXIST|ENOTDIR)[^.]*$/);
  // Neither the folder "new" nor a ".deleted-" name may remain.
  expect(readdirSync(root)).toEqual(['changed', 'link', 'script']);
  expect([read('changed'), read('script'), readlinkSync(join(root, 'link'))]).toEqual([
    '\uFEFFa\n',
    'run\n',
    'nowhere',
  ]);
  // The script was only renamed and renamed back, so it keeps its mode.
  expect(statSync(join(root, 'script')).mode & 0o777).toBe(0o755);
});

test('what was written to a file since it was read is not lost', () => {
  write('a', 'a\n');
  // A second name for the file: the first update writes to what the second has read already.
  linkSync(join(root, 'a'), join(root, 'b'));
  // Both updates were planned from "a\n". The first makes the shared file "a\n1\n", so the second
  // no longer finds the text it was planned from and the first is taken back.
  expect(apply('*** Update File: a\n+1', '*** Update File: b\n+2')).toBe(
    'Error: b changed while the patch was being applied. Read it again',
  );
  expect(read('a')).toBe('a\n');
  expect(apply('*** Update File: a\n+1')).toMatch(/^Applied/);
  // A file with two names is written in place. Putting a new file under the name "a" would leave
  // "b" with the old text.
  expect(read('b')).toBe('a\n1\n');
});

test('no link leads a patch out of the workspace, but a link itself can be deleted', () => {
  const outside = tempFolder();
  writeFileSync(join(outside, 'secret'), 'a\n');
  symlinkSync(outside, join(root, 'out'));
  symlinkSync(join(outside, 'secret'), join(root, 'file'));
  symlinkSync(join(outside, 'missing'), join(root, 'dangling'));
  // The four ways out are a linked folder, a link whose target is missing, a link to a file, and a
  // delete of a file behind a linked folder.
  const blocks = ['Add File: out/a/b', 'Add File: dangling', 'Update File: file\n+x', 'Delete File: out/secret'];
  for (const block of blocks) expect(apply(`*** ${block}`)).toMatch(/escapes the workspace root or is invalid$/);

  expect(apply('*** Delete File: file', '*** Delete File: out')).toMatch(/^Applied/);
  // Both links are gone while their targets remain. "dangling" stays, since the add that named it
  // was refused.
  expect([readdirSync(root), readdirSync(outside)]).toEqual([['dangling'], ['secret']]);
  expect(readFileSync(join(outside, 'secret'), 'utf8')).toBe('a\n');
});

test('a workspace that is reached through a link answers to both of its names', () => {
  const link = join(tempFolder(), 'link');
  symlinkSync(root, link);
  // "..notes" is an ordinary name although it starts with two dots. The third path uses the real
  // folder while the workspace is given by its link.
  const candidates = ['..notes', join(link, 'a/b'), join(root, 'a'), '.', '../x'];
  const confined = [join(root, '..notes'), join(root, 'a/b'), join(root, 'a'), root, null];
  expect(candidates.map((candidate) => confineToWorkspace(candidate, link))).toEqual(confined);
  executeApplyPatch({ patch: envelope('*** Add File: a/b\n+x') }, link);
  expect(read('a/b')).toBe('x\n');
});
