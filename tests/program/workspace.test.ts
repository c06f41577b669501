/*
 * Drives the running program through its bridge calls, in two scenarios that each launch it anew.
 * The first builds a repository with an origin and takes its changes from listing to push, while
 * the other attaches a PDF through the page and then fills a slash command. Within each test the
 * steps build on one another, so their order matters.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { files, review, slash } from '#bridge';
import { createRepository, PLAIN_GIT } from '#tests/git';
import { onePagePdf } from '#tests/pdf';
import { FRAME, keylessUserData } from '#tests/program';
import { launchProgram } from '#tests/running';
import { tempFolder, writeFiles } from '#tests/temp';

test('changes are reviewed from a subfolder, committed and pushed', async () => {
  // A space, a non-ASCII letter and a subfolder each have to survive the way from git to the
  // bridge. The status is compared in this very order, with the untracked file last.
  const names = ['a.txt', 'café.txt', 'my file.txt', 'sub/a.txt'];
  const all = (text: string) => Object.fromEntries(names.map((name) => [name, text]));
  const { root, git, write, addOrigin } = createRepository(all('old\n'));
  addOrigin();
  write({ ...all('new\n'), 'new.txt': 'x\ny\n' });
  // Git runs these only if they are executable, hence the mode. The monitor would leave
  // `monitor.ran` beside itself, which is looked for at the end. The hook leaves a background
  // process behind and notes its pid.
  write(
    {
      '.git/monitor': '#!/bin/sh\ntouch "$0.ran"',
      '.git/hooks/post-commit': '#!/bin/sh\nsleep 60 &\necho $! > .git/sleeper',
    },
    0o755,
  );
  git('config', 'core.fsmonitor', join(root, '.git/monitor'));
  const { call, received, stop } = await launchProgram({ cwd: join(root, 'sub'), env: PLAIN_GIT });
  const changed = async () => (await call(review.status, {})).files.map(({ path }) => path);

  expect(await changed()).toEqual([...names, 'new.txt']);
  expect(await call(review.diff, { path: 'new.txt' })).toEqual({
    diff: 'diff --git a/new.txt b/new.txt\nnew file\n--- /dev/null\n+++ b/new.txt\n+x\n+y\n+',
    untracked: true,
  });
  await call(review.discard, { path: 'a.txt' });
  expect(await changed()).toEqual([...names.slice(1), 'new.txt']);

  await call(review.status, { cwd: root });
  await call(review.createBranch, { name: 'feat/x' });
  await call(review.commit, { message: 'Work', stageAll: true });
  // Signal 0 sends nothing and throws if the process is gone. So the commit has returned without
  // waiting for the hook's child, and without ending it.
  expect(process.kill(Number(readFileSync(join(root, '.git/sleeper'), 'utf8')), 0)).toBe(true);
  await expect.poll(() => received(review.onChanged)).toContainEqual({ cwd: root });
  await call(review.push, {});
  expect(await call(review.status, {})).toMatchObject({ files: [], branch: 'feat/x', ahead: 0, behind: 0 });
  expect((await call(review.branches, {})).branches).toContainEqual({
    name: 'feat/x',
    current: true,
    upstream: 'origin/feat/x',
  });
  expect(existsSync(join(root, '.git/monitor.ran'))).toBe(false);
  await stop();
});

test('in the address mode a chosen PDF is attached from its copy, and a command is filled', async () => {
  const [userData, elsewhere] = [keylessUserData(), tempFolder()];
  writeFiles(elsewhere, { 'a.pdf': onePagePdf('Hello') });
  const template = '{{ target }}|{{mode}}|{{arg3}}|{{arg7}}|{{unknown}}';
  writeFiles(userData, { 'slash-commands/go.md': `---\nargs: [target, mode]\n---\n${template}` });
  const { page, call, ask } = await launchProgram({ userData });
  await page.locator(FRAME).waitFor();
  await page.evaluate(() => {
    const input = Object.assign(document.createElement('input'), { type: 'file', id: 'chosen' });
    input.onchange = () => input.setAttribute('data-path', window.api.files.getPathForFile(input.files![0]!));
    document.body.append(input);
  });
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.getElementById("chosen")' });
  // The handler above must be in place first, because this fires the change event. The locator
  // below then waits until the path has been set.
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [join(elsewhere, 'a.pdf')] });
  const copy = (await page.locator('#chosen[data-path]').getAttribute('data-path'))!;

  expect(await call(files.process, [copy])).toMatchObject([{ name: 'a.pdf', content: 'Hello' }]);
  expect((await ask(files.readText, copy)).success).toBe(false);
  // The words fill `target` and `mode` by name and `arg3` by position. With no seventh word `arg7`
  // becomes empty, while an unknown name stays as written.
  expect((await call(slash.resolve, { name: 'go', rest: '  api   fast extra ' })).prompt).toBe(
    'api|fast|extra||{{unknown}}',
  );
});
