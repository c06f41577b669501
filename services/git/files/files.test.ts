/*
 * Sends file requests through the registered handlers and checks the answers against real files in
 * temporary folders. Each test starts with a new active workspace, whose path is kept in `root`,
 * and `create` puts files there and returns the relative name that a request can use. On the test
 * desktop `call` yields the answer or rejects, while `ask` resolves to an object with `success`
 * and `error`. Dialog answers are queued before the request that opens the dialog, and opened
 * paths are recorded.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, symlinkSync, truncateSync } from 'node:fs';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { files } from '#bridge';
import { createConversation } from '#services/conversations';
import { setActiveWorkspace } from '#services/settings';
import { useDatabase } from '#tests/database';
import { onePagePdf } from '#tests/pdf';
import { tempFolder, writeFiles } from '#tests/temp';
import { OUTSIDE_WORKSPACE_ERROR } from './confinement';
import { registerFilesHandlers } from './handlers';

const MIB = 1024 * 1024;
const desktop = useDatabase();
let root: string;
beforeEach(() => {
  root = setActiveWorkspace(tempFolder()).path;
  registerFilesHandlers();
});
// The PATH that the editor test replaces must not reach a later test.
afterEach(() => vi.unstubAllEnvs());

/** A number stands for that many zero bytes. */
function create(name: string, content: string | Buffer | number): string {
  writeFiles(root, { [name]: typeof content === 'number' ? '' : content });
  // Extending the empty file fills it with zeros, so that even 150 MiB needs no buffer of that
  // size here.
  if (typeof content === 'number') truncateSync(join(root, name), content);
  return name;
}

const sourcePath = expect.any(String);
/**
 * The text starts with a byte-order mark, written as ff fe here and as fe ff after `swap16`. The
 * decoded text must no longer contain it.
 */
const utf16 = () => Buffer.from('\uFEFFGrüße', 'utf16le');

// Each row is a name, the content and the fields that must come back. Several rows sit at a limit:
// 990,000 characters are still text and one more makes the file `rag-pending`. In `a.md` the part
// after the last newline counts as a line, hence 3.
test.each([
  ['a.md', 'one\r\ntwo\n', { kind: 'text', mimeType: 'text/plain', size: 9, previewText: '3 lines · one two' }],
  ['.env', '', { kind: 'text', previewText: '0 lines · ' }],
  ['Makefile', 'a'.repeat(990_000), { kind: 'text', previewText: `1 lines · ${'a'.repeat(200)}…` }],
  ['long.txt', 'a'.repeat(990_001), { kind: 'rag-pending', content: '', sourcePath }],
  ['little.txt', utf16(), { content: 'Grüße' }],
  ['big.txt', utf16().swap16(), { content: 'Grüße' }],
  ['program', 2048, { kind: 'binary', content: '', previewText: 'Binary file (2 KB) — content not included.' }],
  ['a.tar.gz', 'text', { kind: 'binary', content: '' }],
  ['a.JPG', 'abc', { kind: 'image', content: 'data:image/jpeg;base64,YWJj', sourcePath }],
  ['large.png', 6 * MIB, { kind: 'image', previewText: 'Image (6144 KB)' }],
  ['large.log', 6 * MIB, { kind: 'rag-pending', mimeType: 'application/octet-stream', sourcePath }],
  ['large.pdf', 6 * MIB, { kind: 'rag-pending', mimeType: 'application/pdf', sourcePath }],
  ['a.pdf', onePagePdf('Hello there'), { kind: 'pdf', content: 'Hello there', previewText: 'Hello there' }],
  ['scan.pdf', onePagePdf(''), { kind: 'pdf', content: '', previewText: 'PDF (0 KB)' }],
  ['broken.pdf', 'no PDF', { kind: 'pdf', error: expect.stringMatching(/^PDF extraction failed: Invalid PDF/) }],
])('attaches %s', async (name, content, expected) => {
  // Fields that a row leaves out are not compared, but the answer must hold exactly one file.
  expect(await desktop.call(files.process, [create(name, content)])).toMatchObject([{ name, ...expected }]);
});

test('a bad file fails only itself, and refused files count towards the total', async () => {
  // A pipe without a writer would block a reader, so it has to be refused from its `stat` alone.
  execFileSync('mkfifo', [join(root, 'pipe')]);
  // The refused 150 MiB and the accepted 100 MiB together make 250 MiB. Without the refused file
  // the total would be far too small for `d` to be skipped.
  const paths = ['gone', 'pipe', create('a', 150 * MIB), create('b', 100 * MIB), create('c', 'x'), create('d', 'x')];
  expect((await desktop.call(files.process, paths)).map(({ error }) => error)).toEqual([
    expect.stringMatching(/^Could not read file: ENOENT/),
    'Could not read file: Not a regular file.',
    'File exceeds 100MB limit (150 MB). Split into smaller files.',
    undefined,
    undefined,
    'Skipped — combined attachment size would exceed 250MB.',
  ]);
});

test('only the picker reaches outside the workspace, and only an attachment into the upload folder', async () => {
  const [outside, uploads] = [tempFolder(), desktop.app.path('uploads')];
  for (const folder of [outside, uploads]) writeFiles(folder, { a: 'text' });
  // The links have harmless paths inside allowed folders but lead outside, so a comparison of the
  // path text alone would let them through.
  for (const folder of [root, uploads]) symlinkSync(outside, join(folder, 'link'));
  const refused = { success: false, error: OUTSIDE_WORKSPACE_ERROR };

  for (const path of [outside, `../${basename(outside)}`, 'link', join(uploads, 'link')]) {
    // The first path is fine by itself. One path outside still refuses the whole request, unlike
    // an unreadable file, which fails alone.
    expect(await desktop.ask(files.process, [create('inside', ''), `${path}/a`])).toEqual(refused);
  }
  // The upload folder is in this list because only `files.process` accepts it.
  for (const path of [outside, 'link', uploads]) {
    for (const request of [files.listDir, files.walkProject])
      expect(await desktop.ask<[string], unknown>(request, path)).toEqual(refused);
    expect(await desktop.ask(files.readText, `${path}/a`)).toEqual(refused);
    for (const open of [files.openInExplorer, files.openInVSCode])
      expect(await desktop.ask(open, { targetPath: path })).toEqual(refused);
  }
  expect(await desktop.call(files.process, [join(uploads, 'a')])).toMatchObject([{ content: 'text' }]);
  // The same file that was refused above is accepted when it comes from the dialog.
  desktop.dialogs.answers.push([join(outside, 'a')]);
  expect(await desktop.call(files.openPicker)).toMatchObject([{ content: 'text' }]);
});

test("a task's folder is browsed through a link, without dependencies and links", async () => {
  const real = tempFolder();
  // `build` is also the name of a skipped folder, but here it is a file and so must be listed.
  writeFiles(real, { build: 'abc', 'src/a.ts': 'code', 'node_modules/x.js': '' });
  symlinkSync('src', join(real, 'alias'));
  const worktreePath = join(tempFolder(), 'linked');
  symlinkSync(real, worktreePath);
  const { id } = createConversation('model', { worktreePath });

  // The task keeps the path of the link, while the listing below returns paths in the real folder.
  expect(await desktop.call(files.getWorkdir, id)).toEqual({ path: worktreePath, name: 'linked' });
  expect(await desktop.call(files.listDir, worktreePath, id)).toEqual([
    { name: 'src', type: 'dir', path: join(real, 'src') },
    { name: 'build', type: 'file', path: join(real, 'build'), size: 3 },
  ]);
  expect(await desktop.call(files.readText, join(real, 'src/a.ts'), id)).toEqual({ content: 'code', size: 4 });
  // The relative path starts at the task's folder, not at `root`. Files of the top folder come
  // first because subfolders wait until it has been read.
  expect(await desktop.call(files.walkProject, '.', id)).toEqual({ files: ['build', 'src/a.ts'], truncated: false });
  // Without a `targetPath` the task's folder itself is opened.
  await desktop.call(files.openInExplorer, { conversationId: id });
  expect(desktop.opener.opened).toEqual([real]);
});

test('walks and previews have limits', async () => {
  // Indexes 0 to 5000 make 5001 files, one above the cap, spread over three folders so that the
  // count must carry over from folder to folder.
  for (let index = 0; index <= 5000; index++) create(`${index % 3}/${index}`, '');
  expect(await desktop.call(files.walkProject, root)).toMatchObject({ files: { length: 5000 }, truncated: true });
  const read = (content: string | number) => desktop.call(files.readText, create('a', content));
  await expect(read(2_000_001)).rejects.toThrow('File too large (2.0 MB). Cap is 2.0 MB.');
  // The zero byte is at index 4095, the last one that the binary probe looks at. In the next case
  // it is at index 4096, just past the probe, so the file passes as text.
  await expect(read(`${'a'.repeat(4095)}\0`)).rejects.toThrow('Binary file — not previewable as text.');
  expect((await read(`${'a'.repeat(4096)}\0`)).size).toBe(4097);
});

test('picking a folder changes nothing until it is set', async () => {
  const path = tempFolder();
  // No answer is queued yet, which stands for a cancelled dialog.
  expect(await desktop.call(files.pickWorkdir)).toBeNull();
  desktop.dialogs.answers.push(path);
  expect(await desktop.call(files.pickWorkdir)).toEqual({ path, name: basename(path) });
  expect((await desktop.call(files.getWorkdir)).path).toBe(root);
  await desktop.call(files.setWorkdir, path);
  expect((await desktop.call(files.getWorkdir)).path).toBe(path);
  expect((await desktop.call(files.clearWorkdir)).path).toBe(process.cwd());
});

test('VS Code gets the target as its one argument, and one that cannot start is no success', async () => {
  const [working, broken] = [tempFolder(), tempFolder()];
  // The script writes each argument followed by a bar into a file beside itself, since the
  // editor's output is ignored. Two arguments would show as two bars.
  writeFiles(working, { code: '#!/bin/sh\nprintf "%s|" "$@" > "$0.args"' }, 0o755);
  // This file is found by name but is not executable, so the failure comes from starting it, not
  // from the search.
  writeFiles(broken, { code: '' });
  const openFrom = (bin: string) => {
    vi.stubEnv('PATH', bin);
    return desktop.call(files.openInVSCode, { targetPath: '-a $b' });
  };
  await expect(openFrom(tempFolder())).rejects.toThrow('was not found on PATH');
  await expect(openFrom(broken)).rejects.toThrow('EACCES');
  await openFrom(working);
  // The request resolves once the process has started, which may be before the script has written
  // its file. The space and the `$b` must arrive unchanged.
  await expect.poll(() => readFileSync(join(working, 'code.args'), 'utf8')).toBe(`${root}/-a $b|`);
});
