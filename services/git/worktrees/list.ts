import { realpathSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { WorktreeEntry } from '#bridge';
import { gitOutput, runGit } from '../run-git';

const LIST = ['worktree', 'list', '--porcelain'];

export async function listWorktrees(cwd: string): Promise<WorktreeEntry[]> {
  return parseWorktreeList(await gitOutput(LIST, cwd, 'list failed'));
}

/** Whether the worktree's detached HEAD is all that keeps some commits. Git would remove it without a word. */
export async function holdsUnbranchedCommits(cwd: string, path: string): Promise<boolean> {
  const worktrees = parseWorktreeList((await runGit(LIST, cwd)).stdout);
  const worktree = worktrees.find((entry) => realFolder(entry.path) === realFolder(path));
  if (!worktree?.head || worktree.branch) return false;
  return (await gitOutput(['for-each-ref', '--count=1', '--contains', worktree.head], cwd, 'remove failed')) === '';
}

function parseWorktreeList(stdout: string): WorktreeEntry[] {
  return stdout.split(/\n\s*\n/).flatMap((block) => {
    const lines = block.split('\n');
    const field = (name: string) => lines.find((line) => line.startsWith(`${name} `))?.slice(name.length + 1) ?? null;
    const path = field('worktree');
    return path ? [{ path, branch: field('branch')?.replace(/^refs\/heads\//, '') ?? null, head: field('HEAD') }] : [];
  });
}

/** One spelling for a folder, which may have been deleted by hand. */
export function realFolder(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return dirname(path) === path ? path : join(realFolder(dirname(path)), basename(path));
  }
}
