import hostPaths, { type PlatformPath } from 'node:path';

/** An absolute path is only normalised. Whether the answer lies inside the workspace is not asked. */
export function resolveWorkspaceRelative(path: string, workspaceRoot: string): string {
  return hostPaths.resolve(workspaceRoot, path);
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
