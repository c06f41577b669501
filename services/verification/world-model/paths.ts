import { lstatSync } from 'node:fs';
import { relative, sep } from 'node:path';
import { resolveCwdWithinWorkspace, sessionCwd } from '#services/exec';
import { resolvePathWithinWorkspace } from '#services/tools';

/** A conversation, and the folder that its tools work in. */
export interface TaskWorkspace {
  workspaceRoot: string;
  conversationId: string;
}

/** Where a shell command runs. Null outside the workspace, where the shell refuses it. */
export function shellDirectory({ workspaceRoot, conversationId }: TaskWorkspace, cwd?: string): string | null {
  return resolveCwdWithinWorkspace(workspaceRoot, cwd ?? sessionCwd(conversationId, workspaceRoot));
}

/** The file that a path means when it is written in `directory`. Null when it leaves the workspace or holds "..". */
export function resolveFrom(workspaceRoot: string, directory: string, path: string): string | null {
  // An absolute path may lie outside the directory and still inside the workspace.
  const base = /^([\\/]|[a-z]:)/i.test(path) ? workspaceRoot : directory;
  return resolvePathWithinWorkspace(base, path);
}

/** With "/" on every system. */
export function relativePath(from: string, to: string): string {
  return relative(from, to).replaceAll(sep, '/');
}

/** A link counts even when it leads nowhere: a patch can delete it. */
export function entryExists(path: string): boolean {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}
