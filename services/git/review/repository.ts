// What the review's commands share.

import { asString } from '#services/base';
import { gitOutput, runGit } from '../run-git';

/**
 * `git diff` without the user's settings that would change its form. It also refreshes the index, and takes the lock
 * for that even when optional locks are off, unless it is told not to.
 */
export const DIFF = ['-c', 'diff.autoRefreshIndex=false', 'diff', '--no-color', '--no-ext-diff', '--no-relative'];

/** Names a file as the status does: from the top of the repository, and without patterns. */
export function pathspec(path: string): string {
  // Without a path, the prefix alone would mean the whole repository.
  if (!asString(path)) throw new Error('path required');
  return `:(top,literal)${path}`;
}

export async function topFolder(cwd: string): Promise<string> {
  return (await gitOutput(['rev-parse', '--show-toplevel'], cwd, 'not a git repository')).replace(/\n$/, '');
}

/** Undefined while HEAD is detached. */
export async function currentBranch(cwd: string): Promise<string | undefined> {
  return asString((await runGit(['branch', '--show-current'], cwd)).stdout.trim());
}
