// Takes a change from the working tree to the remote, or back.

import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CommitResult } from '#bridge';
import { asString } from '#services/base';
import { gitOutput, runGit } from '../run-git';
import { currentBranch, DIFF, pathspec, topFolder } from './repository';

const CONFLICT_MARKER = '<<<<<<< ';
const NO_UPSTREAM = /has no upstream branch|set-upstream/;

export async function stage(cwd: string, path: string): Promise<true> {
  await gitOutput(['add', '--', pathspec(path)], cwd, 'stage failed');
  return true;
}

export async function unstage(cwd: string, path: string): Promise<true> {
  const file = pathspec(path);
  const hasCommit = (await runGit(['rev-parse', '--verify', '--quiet', 'HEAD'], cwd)).code === 0;
  // Before the first commit there is nothing to restore from. The force is for a file edited since it was staged.
  const command = hasCommit ? ['restore', '--staged'] : ['rm', '--cached', '--quiet', '--force'];
  await gitOutput([...command, '--', file], cwd, 'unstage failed');
  return true;
}

export async function discard(cwd: string, path: string): Promise<true> {
  await gitOutput(['checkout', '--', pathspec(path)], cwd, 'discard failed');
  return true;
}

export async function commit(cwd: string, message: string, stageAll = false): Promise<CommitResult> {
  if (!asString(message)) throw new Error('message required');
  if (stageAll) {
    // Staging a file declares its conflict resolved, whatever it holds.
    const unresolved = await filesWithConflictMarkers(cwd);
    if (unresolved.length > 0) throw new Error(`Resolve the merge conflicts first: ${unresolved.join(', ')}`);
    await gitOutput(['add', '-A'], cwd, 'stage failed');
  }
  return { stdout: (await gitOutput(['commit', '-m', message], cwd, 'commit failed')).trim() };
}

/** With the user's own credentials. A branch without an upstream gets one at "origin". */
export async function pushCurrentBranch(cwd: string): Promise<CommitResult> {
  const { stdout, stderr, code } = await runGit(['push'], cwd);
  if (code === 0) return { stdout: stdout.trim() };
  const branch = NO_UPSTREAM.test(stderr) && (await currentBranch(cwd));
  if (!branch) throw new Error(stderr.trim() || 'push failed');
  // By its full name: a tag may share the short one, and a leading "+" would force the push of another branch.
  const output = await gitOutput(['push', '--set-upstream', 'origin', `refs/heads/${branch}`], cwd, 'push failed');
  return { stdout: output.trim() };
}

async function filesWithConflictMarkers(cwd: string): Promise<string[]> {
  const top = await topFolder(cwd);
  const unmerged = await gitOutput([...DIFF, '--name-only', '--diff-filter=U', '-z'], cwd, 'stage failed');
  const marked: string[] = [];
  for (const path of unmerged.split('\0').filter(Boolean)) {
    // A conflict can be resolved by deleting the file.
    const bytes = await readFile(join(top, path)).catch(() => undefined);
    if (bytes?.indexOf(CONFLICT_MARKER) === 0 || bytes?.includes(`\n${CONFLICT_MARKER}`)) marked.push(path);
  }
  return marked;
}
