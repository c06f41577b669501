// Checks what the interface sent, and makes a git command of it. Reads no disk.

import { dirname, isAbsolute, resolve } from 'node:path';
import type { WorktreeCreateArgs, WorktreeRemoveArgs } from '#bridge';
import { asString } from '#services/base';
import { BRANCH_NAME_RE, isValidRefName } from '../ref-names';

export interface WorktreeCommand {
  /**
   * The folder git runs in, which also decides which repository is meant.
   */
  cwd: string;
  /** The worktree's absolute folder. */
  wtPath: string;
  gitArgs: string[];
}

export type WorktreePlan = { ok: true; value: WorktreeCommand } | { ok: false; error: string };

const NAME_RULE = `must match ${BRANCH_NAME_RE.source}, no leading "-"`;

const refused = (error: string): WorktreePlan => ({ ok: false, error });

export const folderOf = (args?: { cwd?: string }) => asString(args?.cwd) ?? process.cwd();

export function planWorktreeCreate(args: WorktreeCreateArgs): WorktreePlan {
  const { path, branch, baseRef } = args;
  if (!asString(path)) return refused('path is required');
  if (!isValidRefName(branch)) return refused(`branch name rejected: ${NAME_RULE}, no ".." sequence`);
  // Compared with `undefined` and not tested for truth, so an empty `baseRef` is refused instead
  // of silently meaning HEAD.
  if (baseRef !== undefined && !isValidRefName(baseRef)) return refused(`baseRef rejected: ${NAME_RULE}`);
  const cwd = folderOf(args);
  // A relative path counts from the parent of `cwd`, which puts the worktree beside the
  // repository: "x" asked from /a/repo becomes /a/x.
  const wtPath = isAbsolute(path) ? path : resolve(dirname(cwd), path);
  // `--` ends the options, so neither the path nor the base can be read as one. Without a base,
  // git starts the branch at HEAD.
  const gitArgs = ['worktree', 'add', '-b', branch, '--', wtPath, ...(baseRef ? [baseRef] : [])];
  return { ok: true, value: { cwd, wtPath, gitArgs } };
}

export function planWorktreeRemove(args: WorktreeRemoveArgs): WorktreePlan {
  const { path, force } = args;
  if (!asString(path)) return refused('path is required');
  if (!isAbsolute(path)) return refused('path must be absolute');
  // The same strict comparison as in the removal handler, so `--force` is passed exactly when the
  // check for unbranched commits was skipped.
  const gitArgs = ['worktree', 'remove', ...(force === true ? ['--force'] : []), '--', path];
  return { ok: true, value: { cwd: folderOf(args), wtPath: path, gitArgs } };
}
