/*
 * Tries the worktree manager on a real git repository. Three worktrees are made, two of them are
 * given work in different ways, and all are finalized; then the folders and branches that remain
 * are compared. The order counts, as the last check needs a worktree that is already gone.
 */
import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { useDesktop } from '#tests/desktop';
import { createRepository } from '#tests/git';
import { tempFolder, writeFiles } from '#tests/temp';
import { createAgentWorktreeManager } from './manager';

useDesktop();

test('a worktree is removed with its branch only when it holds neither a new file nor a commit of its own', async () => {
  const { root, git } = createRepository({ 'a.txt': 'a' });
  // With this setting a plain git status would not mention new.txt, and the worktree would pass
  // for unchanged. The manager has to ask for untracked files itself.
  git('config', 'status.showUntrackedFiles', 'no');
  const manager = createAgentWorktreeManager({ baseCwd: root, workspacesRoot: tempFolder() });
  const clean = await manager.create('clean');
  const untracked = await manager.create('untracked');
  const committed = await manager.create('committed');
  writeFiles(untracked.path, { 'new.txt': 'new' });
  // An empty commit leaves git status with nothing to report, so only the search for commits of
  // its own can save this worktree. Signing is off so that the settings of the machine do not
  // matter.
  const commit = ['-c', 'commit.gpgsign=false', 'commit', '--allow-empty', '-m', 'Work'];
  execFileSync('git', commit, { cwd: committed.path });

  expect(await manager.finalize(clean)).toEqual({ ...clean, keep: false, hasChanges: false, removed: true });
  for (const worktree of [untracked, committed]) {
    expect(await manager.finalize(worktree)).toEqual({ ...worktree, keep: true, hasChanges: true, removed: false });
  }
  expect([clean, untracked, committed].map(({ path }) => existsSync(path))).toEqual([false, true, true]);
  expect(git('branch', '--format=%(refname:short)')).toBe('main\noskavel-agent/committed\noskavel-agent/untracked');
  // The folder no longer exists, so git cannot run in it. That must come back as a warning and not
  // as a rejection.
  expect((await manager.finalize(clean)).warning).toMatch(/^git status failed \(code -1\)/);
});
