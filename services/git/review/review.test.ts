/*
 * Tests the review requests through their registered handlers, on real git repositories in
 * temporary folders. Most tests bring a repository into an awkward state, send requests as the app
 * would, and compare the answers with the files and the history. They cover odd file names, diffs,
 * branches, pushing, merge conflicts, worktrees and the announcement of commits.
 */
import { readFileSync, rmSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { basename, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { beforeEach, expect, test, vi } from 'vitest';
import { review } from '#bridge';
import { createConversation } from '#services/conversations';
import { useDatabase } from '#tests/database';
import { createRepository, PLAIN_GIT } from '#tests/git';
import { tempFolder, writeFiles } from '#tests/temp';
import { registerReviewHandlers } from './handlers';
import { shutdownReviewWatcher } from './watcher';

const desktop = useDatabase();
beforeEach(() => {
  for (const [name, value] of Object.entries(PLAIN_GIT)) vi.stubEnv(name, value);
  registerReviewHandlers();
  // Vitest runs a function returned from `beforeEach` as cleanup after the test, so no watcher
  // lives on into the next one.
  return shutdownReviewWatcher;
});

const status = (cwd: string) => desktop.call(review.status, { cwd });
/**
 * Gives lines such as "M  a" for a staged edit and " M a" for an unstaged one.
 */
const changes = async (cwd: string) =>
  (await status(cwd)).files.map((file) => `${file.indexStatus}${file.workStatus} ${file.path}`);

test('unusual names are listed as they are, and each acts on its own file alone', async () => {
  // Read as a pattern, "[id].tsx" would match "i.tsx", and " -> " inside a name looks like the
  // arrow of a rename.
  const { root: cwd, git, write } = createRepository({ 'a -> b.txt': 'moved', '[id].tsx': '1', 'i.tsx': '1' });
  git('mv', 'a -> b.txt', 'c d.txt');
  // The last name holds a real backslash before "303". Git escapes that backslash, and a parser
  // that then took the digits for an octal byte would garble the name.
  write({ '[id].tsx': '2', 'i.tsx': '2', 'é\t"\\303.txt': '' });
  await desktop.call(review.stage, { cwd, path: '[id].tsx' });
  for (const request of [review.stage, review.unstage, review.discard]) {
    await expect(desktop.call(request, { cwd, path: '' })).rejects.toThrow('path required');
  }
  expect(await changes(cwd)).toEqual(['M  [id].tsx', 'R  c d.txt', ' M i.tsx', '?? é\t"\\303.txt']);
  const flags = (await status(cwd)).files.map(({ staged, unstaged }) => [staged, unstaged]);
  // These are the rename, the edit of "i.tsx" and the untracked file, whose "?" in the index
  // column does not count as staged.
  expect(flags.slice(1)).toEqual([
    [true, false],
    [false, true],
    [false, true],
  ]);

  await desktop.call(review.unstage, { cwd, path: '[id].tsx' });
  expect(await changes(cwd)).toContain(' M [id].tsx');
});

test('before the first commit the branch has its name, and a file can be unstaged', async () => {
  const { root: cwd, git, write, addOrigin } = createRepository();
  addOrigin();
  write({ a: 'staged' });
  git('add', 'a');
  // The staged content now differs from the file, a state in which `git rm --cached` refuses to
  // work without force.
  write({ a: 'edited since' });
  await desktop.call(review.unstage, { cwd, path: 'a' });
  expect(await status(cwd)).toMatchObject({ branch: 'main', ahead: 0, files: [{ indexStatus: '?' }] });
  expect(readFileSync(join(cwd, 'a'), 'utf8')).toBe('edited since');
});

test('diffs and counts ignore an external diff program, and never write the index', async () => {
  const { root: cwd, git, write } = createRepository({ a: '1\n2\n', b: '1\n', touched: '1\n' });
  // The program `true` prints nothing, so a diff that ran it would come out empty.
  git('config', 'diff.external', 'true');
  write({ a: '3\n', b: '1\n2\n' });
  git('add', 'b');
  // The content is unchanged but the time no longer matches the index, which tempts git to refresh
  // the index and write it.
  utimesSync(join(cwd, 'touched'), 1, 1);
  const indexWritten = () => statSync(join(cwd, '.git/index')).mtimeMs;
  const before = indexWritten();

  expect((await desktop.call(review.diff, { cwd })).diff).toMatch(/-1\n-2\n\+3\n$/);
  expect((await desktop.call(review.diff, { cwd, path: 'b', staged: true })).diff).toMatch(/ 1\n\+2\n$/);
  expect(await desktop.call(review.diff, { cwd, path: 'touched' })).toEqual({ diff: '', untracked: false });
  // File "a" counts one addition and two deletions, and the staged "b" one more addition, so the
  // summary covers staged and unstaged changes together.
  expect(await desktop.call(review.summary, { cwd })).toEqual({ additions: 2, deletions: 2 });
  expect(await changes(cwd)).toEqual([' M a', 'M  b']);
  expect(indexWritten()).toBe(before);
});

test('the diff of an untracked file shows no binary content and nothing from outside', async () => {
  const { root: cwd, write } = createRepository();
  const outside = tempFolder();
  writeFiles(outside, { secret: 'key' });
  write({ zero: 'a\0', large: 'a'.repeat(2_000_001) });
  symlinkSync(outside, join(cwd, 'link'));
  // Drops the four header lines. An unreadable file has an empty diff, which leaves an empty
  // string here.
  const body = async (path: string) =>
    (await desktop.call(review.diff, { cwd, path })).diff.split('\n').slice(4).join();

  const bodies = await Promise.all(['zero', 'large', 'link', 'gone'].map(body));
  // The link is shown as its target path in one added line, and nothing is read from the folder
  // behind it.
  expect(bodies).toEqual(['Binary file not shown', 'Binary file not shown', `+${outside}`, '']);
  // Both paths end in a real file, but their folder lies outside the repository, once through the
  // link and once through "..".
  for (const path of ['link/secret', `../${basename(outside)}/secret`])
    await expect(body(path)).rejects.toThrow('outside');
});

test('switching branches neither detaches beside a tag nor restores a folder', async () => {
  const { root: cwd, git, write } = createRepository({ 'docs/a': '1' });
  git('tag', 'v1');
  git('branch', 'v1');
  expect(await desktop.call(review.branches, { cwd })).toEqual({
    branches: [
      { name: 'main', current: true },
      { name: 'v1', current: false },
    ],
  });
  await desktop.call(review.checkout, { cwd, name: 'v1' });
  write({ 'docs/a': '2' });
  // "docs" is a folder with an unsaved edit that a checkout by path would throw away, and "-f"
  // would be taken as an option. `ask` reports the failure as a result where `call` would throw.
  for (const name of ['docs', '-f', ''])
    expect((await desktop.ask(review.checkout, { cwd, name })).success).toBe(false);
  expect(await status(cwd)).toMatchObject({ branch: 'v1', files: [{ path: 'docs/a' }] });
  git('checkout', '--detach');
  expect((await status(cwd)).branch).toBe('HEAD');
});

test('ahead counts unpushed commits once there is a remote, and behind those of the upstream', async () => {
  const { root: cwd, git, commit, addOrigin } = createRepository({ a: '1' });
  commit({ a: '2' });
  // Without a remote nothing can count as unpushed, so `ahead` stays 0 despite two commits.
  expect(await status(cwd)).toMatchObject({ ahead: 0, behind: 0 });
  addOrigin();
  expect(await status(cwd)).toMatchObject({ ahead: 2, behind: 0 });
  // The tag makes the short name "main" ambiguous, so the push has to name the branch in full.
  git('tag', 'main');
  await desktop.call(review.push, { cwd });
  // The upstream keeps the commit that is dropped here, which makes `behind` 1, and the two new
  // commits make `ahead` 2. A plain push of such a diverged branch is refused.
  git('reset', '--hard', 'HEAD~');
  for (const b of ['1', '2']) commit({ b });
  expect(await status(cwd)).toMatchObject({ ahead: 2, behind: 1 });
  await expect(desktop.call(review.push, { cwd })).rejects.toThrow('failed to push');
});

test('a commit of everything waits until the conflict markers are gone', async () => {
  const { root, git, write, commit } = createRepository({ 'my file': 'base\n', 'sub/b': '' });
  git('checkout', '-b', 'other');
  commit({ 'my file': 'theirs\n' });
  git('checkout', 'main');
  commit({ 'my file': 'ours\n' });
  expect(() => git('merge', 'other')).toThrow();
  const commitAll = (message = 'Merge') =>
    desktop.call(review.commit, { cwd: join(root, 'sub'), message, stageAll: true });

  await expect(commitAll()).rejects.toThrow('Resolve the merge conflicts first: my file');
  // Git still lists the file as unmerged at this point. Only the missing markers let the commit go
  // ahead.
  write({ 'my file': 'both\n' });
  await expect(commitAll('')).rejects.toThrow('message required');
  expect((await commitAll()).stdout).toContain('Merge');
  await expect(commitAll()).rejects.toThrow('commit failed');
});

test("a task's status is that of its worktree, and names it once it is gone", async () => {
  const worktreePath = join(tempFolder(), 'work');
  // Git names the new branch after the last part of the path, hence "work".
  createRepository({ a: '1' }).git('worktree', 'add', worktreePath);
  // `cwd` points to an unrelated folder, so a right answer can come only from the conversation's
  // worktree.
  const task = { conversationId: createConversation('model', { worktreePath }).id, cwd: tempFolder() };
  expect(await desktop.call(review.status, task)).toMatchObject({ branch: 'work', cwd: worktreePath });
  rmSync(worktreePath, { recursive: true });
  await expect(desktop.call(review.status, task)).rejects.toThrow(worktreePath);
  // This folder is no repository, and the summary answers with zeros instead of failing.
  expect(await desktop.call(review.summary, { cwd: task.cwd })).toEqual({ additions: 0, deletions: 0 });
});

test('every commit is announced once, for the folder that was asked about last', async () => {
  const [first, second] = [createRepository({ a: '0' }), createRepository({ a: '0' })];
  // The order matters: the second request moves the watcher away from the first repository.
  await status(first.root);
  await status(second.root);
  for (const count of [1, 2, 3]) {
    second.commit({ a: `${count}` });
    await expect.poll(() => desktop.received(review.onChanged)).toHaveLength(count);
  }
  first.commit({ a: '1' });
  // Leaves time for a late or doubled announcement to arrive, since its absence cannot be polled
  // for.
  await sleep(400);
  expect(desktop.received(review.onChanged)).toEqual(Array(3).fill({ cwd: second.root }));
});
