import { lstatSync, realpathSync } from 'node:fs';
import hostPaths, { type PlatformPath } from 'node:path';
import { getActiveWorkspace } from '#services/settings';

/** An absolute path is only normalised. Whether the answer lies inside the workspace is not asked. */
export function resolveWorkspaceRelative(path: string, workspaceRoot: string): string {
  return hostPaths.resolve(workspaceRoot, path);
}

/** Where a path really leads, or null when that is outside the workspace or cannot be told. It need not exist. */
export function confineToWorkspace(candidate: string, workspace = getActiveWorkspace()): string | null {
  try {
    const root = realpathSync.native(workspace);
    const target = resolveWorkspaceRelative(candidate, workspace);
    // A workspace that is reached through a link goes by two names, and both are in use.
    if (!isWithin(workspace, target) && !isWithin(root, target)) return null;
    const real = realPathOnceCreated(target);
    return isWithin(root, real) ? real : null;
  } catch {
    return null;
  }
}

/** Resolves the links in the part of the path that exists. Throws for a link that leads nowhere. */
function realPathOnceCreated(path: string): string {
  const parent = hostPaths.dirname(path);
  if (parent === path || lstatSync(path, { throwIfNoEntry: false })) return realpathSync.native(path);
  return hostPaths.join(realPathOnceCreated(parent), hostPaths.basename(path));
}

/** The absolute directory, or null outside the workspace. Links are not resolved, and it need not exist. */
export function resolveCwdWithinWorkspace(
  workspaceRoot: string,
  candidate?: string,
  paths: PlatformPath = hostPaths,
): string | null {
  const target = paths.resolve(workspaceRoot, candidate?.trim() ? candidate : '.');
  return isWithin(workspaceRoot, target, paths) ? target : null;
}

/** Whether `path` is the folder or lies below it, going by the names alone. */
export function isWithin(folder: string, path: string, paths: PlatformPath = hostPaths): boolean {
  const way = paths.relative(folder, path);
  // To another drive there is no relative way.
  return way.split(paths.sep)[0] !== '..' && !paths.isAbsolute(way);
}
