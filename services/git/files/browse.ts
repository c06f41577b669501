import { type Dirent, stat } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { DirEntry, ProjectWalk } from '#bridge';

const WALK_FILE_CAP = 5000;
/** Between two batches the back end is free for other work. */
const STAT_BATCH = 500;

/** Dependencies, build results and the folders of tools. */
const SKIP_DIRS = new Set([
  ...['node_modules', '.git', 'dist', 'build', 'out', '.next', '.cache', '.vscode', '.idea', '__pycache__'],
  ...['.pytest_cache', '.venv', 'venv', 'target', '.gradle', '.turbo', 'coverage', '.nyc_output'],
]);

/** Folders first, then files, each by name. Links are left out. */
export async function listDir(folder: string): Promise<DirEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  entries.sort((a, b) => a.name.localeCompare(b.name));
  const listed = entries
    .filter(isShownFolder)
    .map(({ name }): DirEntry => ({ name, type: 'dir', path: join(folder, name) }));
  const files = entries.filter((entry) => entry.isFile());
  for (let start = 0; start < files.length; start += STAT_BATCH) {
    const batch = files.slice(start, start + STAT_BATCH).map(({ name }) => fileEntry(folder, name));
    listed.push(...(await Promise.all(batch)));
  }
  return listed;
}

/** Depth first. Links are neither followed nor listed, and a folder that cannot be read is passed over. */
export async function walkProject(root: string): Promise<ProjectWalk> {
  const files: string[] = [];
  const waiting = [''];
  for (let folder = waiting.pop(); folder !== undefined; folder = waiting.pop()) {
    for (const entry of await readdir(join(root, folder), { withFileTypes: true }).catch(() => [])) {
      if (isShownFolder(entry)) waiting.push(join(folder, entry.name));
      else if (entry.isFile()) files.push(join(folder, entry.name));
      if (files.length === WALK_FILE_CAP) return { files, truncated: true };
    }
  }
  return { files, truncated: false };
}

function isShownFolder(entry: Dirent): boolean {
  return entry.isDirectory() && !SKIP_DIRS.has(entry.name);
}

/** The `stat` with a callback is several times faster than the one with a promise. */
function fileEntry(folder: string, name: string): Promise<DirEntry> {
  const path = join(folder, name);
  return new Promise((resolve) => stat(path, (_, stats) => resolve({ name, type: 'file', path, size: stats?.size })));
}
