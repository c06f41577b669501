/*
 * Drives the worktree handlers through the bridge against real repositories in temporary folders,
 * and reads the event log after a change to see what was recorded. The handlers are registered
 * again before each test. Together the tests follow a request through its three possible ends:
 * refused by the plan, refused by git, or carried out.
 */
import { existsSync, rmSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { worktree } from '#bridge';
import { listEvents } from '#services/event-log';
import { useDatabase } from '#tests/database';
import { createRepository } from '#tests/git';
import { tempFolder } from '#tests/temp';
import { registerWorktreeHandlers } from './handlers';

const desktop = useDatabase();
beforeEach(registerWorktreeHandlers);

/**
 * Relies on the log answering its newest event first.
 */
const lastEvent = () => listEvents({ type: ['worktree.created', 'worktree.removed'] })[0];

test('a worktree is made beside the repository, listed and removed, and each step is recorded', async () => {
  const { root: cwd, git } = createRepository({ 'a.txt': 'a' });
  const path = join(tempFolder(), 'x');
  // Names the same folder as `path`, but relative to the parent of `cwd`. With /tmp/r as the
  // repository and /tmp/t/x as the path this is t/x, so it needs both temporary folders to share a
  // parent.
  const beside = join(basename(dirname(path)), 'x');

  expect(await desktop.call(worktree.create, { cwd, path: beside, branch: 'feat/x' })).toEqual({
    path,
    branch: 'feat/x',
  });
  expect(lastEvent()).toMatchObject({ severity: 'info', entityId: path, payload: { ok: true, branch: 'feat/x', cwd } });
  const head = git('rev-parse', 'HEAD');
  expect(await desktop.call(worktree.list, { cwd })).toEqual([
    { path: cwd, branch: 'main', head },
    { path, branch: 'feat/x', head },
  ]);

  await expect(desktop.call(worktree.create, { cwd, path: `${beside}2`, branch: 'feat/x' })).rejects.toThrow(
    'already exists',
  );
  // A `gitCode` shows that the plan was accepted and git itself refused, here because the branch
  // exists. The recorded path is the resolved one, not the relative one sent.
  expect(lastEvent()).toMatchObject({ severity: 'error', payload: { path: `${path}2`, gitCode: expect.any(Number) } });
  await expect(desktop.call(worktree.remove, { cwd, path: beside })).rejects.toThrow('path must be absolute');
  await desktop.call(worktree.remove, { cwd, path });
  expect(existsSync(path)).toBe(false);
  expect(lastEvent()).toMatchObject({ type: 'worktree.removed', payload: { ok: true, force: false } });
});

// Each row spoils one field of an otherwise valid request.
test.each([
  [{ path: '' }, 'path is required'],
  [{ branch: 'a..b' }, 'branch name rejected: must match ^[A-Za-z0-9._/-]+$, no leading "-", no ".." sequence'],
  [{ baseRef: '' }, 'baseRef rejected: must match ^[A-Za-z0-9._/-]+$, no leading "-"'],
])('%j is refused before git runs', async (wrong, error) => {
  const args = { cwd: tempFolder(), path: 'x', branch: 'x', ...wrong };
  expect(await desktop.ask(worktree.create, args)).toEqual({ success: false, error });
  expect(lastEvent()?.payload).toMatchObject({ ok: false, rejectedAt: 'plan', errorPreview: error });
});

test('commits on a detached HEAD block the removal, however the folder is spelled and also when it is gone', async () => {
  const { root: cwd, git } = createRepository({ 'a.txt': 'a' });
  const [parent, link] = [tempFolder(), join(tempFolder(), 'link')];
  // The removals below name the folders through this link, while git lists them under `parent`.
  // They match only because both spellings go through `realFolder`.
  symlinkSync(parent, link);
  const remove = (name: string, force?: boolean) =>
    desktop.call(worktree.remove, { cwd, path: join(link, name), force });
  for (const name of ['kept', 'gone', 'plain']) git('worktree', 'add', '--detach', join(parent, name));
  // "plain" gets no commit of its own, so its HEAD is still on main and it may be removed without
  // force.
  for (const name of ['kept', 'gone']) git('-C', join(parent, name), 'commit', '--allow-empty', '-m', name);
  // Git goes on listing a worktree whose folder was deleted, together with its HEAD, so its commit
  // can still be found and protected.
  rmSync(join(parent, 'gone'), { recursive: true });

  for (const name of ['kept', 'gone']) {
    await expect(remove(name)).rejects.toThrow(
      'Worktree has commits that are on no branch. Create a branch there first.',
    );
  }
  expect(lastEvent()).toMatchObject({ type: 'worktree.removed', severity: 'error' });
  await remove('plain');
  await remove('kept', true);
  // "gone" is still listed because its removal was refused, whereas "kept" went by force.
  expect(await desktop.call(worktree.list, { cwd })).toMatchObject([
    { path: cwd },
    { path: join(parent, 'gone'), branch: null },
  ]);
});
