import { execFileSync } from 'node:child_process';
import { devNull } from 'node:os';
import { type Files, tempFolder, writeFiles } from './temp';

/** Keeps the developer's own settings, such as signed commits, out of a test. */
export const PLAIN_GIT = { GIT_CONFIG_GLOBAL: devNull, GIT_CONFIG_NOSYSTEM: '1' };

/** A real repository on the branch "main", with `committed` as its first commit, or without any. */
export function createRepository(committed?: Files) {
  const root = tempFolder();
  const env = { ...process.env, ...PLAIN_GIT };
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: root, env, encoding: 'utf8', stdio: 'pipe' }).trim();
  const write = (files: Files, mode?: number) => writeFiles(root, files, mode);

  function commit(files: Files): void {
    write(files);
    git('add', '-A');
    git('commit', '--quiet', '-m', 'Change');
  }

  /** Makes an empty repository the remote "origin". */
  function addOrigin(): void {
    const remote = tempFolder();
    git('init', '--bare', remote);
    git('remote', 'add', 'origin', remote);
  }

  git('init', '--initial-branch=main');
  git('config', 'user.name', 'Tester');
  git('config', 'user.email', 'tester@example.test');
  if (committed) commit(committed);
  return { root, git, write, commit, addOrigin };
}
