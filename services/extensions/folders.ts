// Reading, copying and replacing the folders that plugins and skills come in. Strangers made them, links included.

import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  rmSync,
  statSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { errorMessage, ifReadable, isDirectorySafe, readJsonFile, renameWithRetry } from '#services/base';
import { isWithin } from '#services/exec';

interface TreeEntry {
  /** Relative to the folder that was listed. */
  path: string;
  isFolder: boolean;
}

/** Empty for a folder that cannot be listed. */
export function namesIn(folder: string): string[] {
  return ifReadable(() => readdirSync(folder)) ?? [];
}

export function subfoldersOf(folder: string): string[] {
  return namesIn(folder)
    .map((name) => join(folder, name))
    .filter(isDirectorySafe);
}

/** Undefined for a file that is missing, unreadable or not JSON. */
export function jsonIn(path: string): unknown {
  return ifReadable(() => readJsonFile(path));
}

/**
 * The files and folders from `root` downwards, `root` itself first. Links are followed, except those that lead
 * nowhere, in a circle, or out of `boundary` when there is one. Throws when a folder cannot be listed.
 */
export function listTree(root: string, boundary?: string): TreeEntry[] {
  const realBoundary = boundary && realpathSync.native(boundary);

  function visit(path: string, realParents: string[]): TreeEntry[] {
    const real = ifReadable(() => realpathSync.native(join(root, path)));
    if (!real || (realBoundary && !isWithin(realBoundary, real))) return [];
    const entry = statSync(real);
    if (entry.isFile()) return [{ path, isFolder: false }];
    if (!entry.isDirectory() || realParents.some((parent) => isWithin(real, parent))) return [];
    const below = readdirSync(real).flatMap((name) => visit(join(path, name), [...realParents, real]));
    return [{ path, isFolder: true }, ...below];
  }

  return visit('', []);
}

/** Copies entries of `listTree(source)`. A file that is there already stays. */
export function copyEntries(source: string, target: string, entries: TreeEntry[]): void {
  for (const { path, isFolder } of entries) {
    const copy = join(target, path);
    if (isFolder) mkdirSync(copy, { recursive: true });
    else if (!existsSync(copy)) {
      copyFileSync(join(source, path), copy);
      // The copy of a read-only file could not be edited.
      chmodSync(copy, statSync(copy).mode | 0o200);
    }
  }
}

/**
 * Has `fill` build a folder where no watcher looks, then puts it in the place of `target`. Whatever fails, `target`
 * is as it was. `failures` begin the messages for a new folder that cannot be made, and an old one that will not go.
 */
export function replaceFolder<Result>(
  target: string,
  failures: { create: string; remove: string },
  fill: (folder: string) => Result,
): Result {
  // Beside the watched root, because a rename cannot leave its file system.
  const workshop = failingAs(failures.create, () => mkdtempSync(`${realpathSync(dirname(target))}.staging-`));
  const [fresh, old] = [join(workshop, 'new'), join(workshop, 'old')];
  try {
    mkdirSync(fresh);
    const result = fill(fresh);
    if (existsSync(target)) failingAs(failures.remove, () => renameWithRetry(target, old));
    failingAs(failures.create, () => renameWithRetry(fresh, target));
    discard(workshop);
    return result;
  } catch (error) {
    // Should even this fail, the workshop stays, with the old folder in it.
    if (existsSync(old)) renameWithRetry(old, target);
    discard(workshop);
    throw error;
  }
}

/** For clearing up, whose failure must not become the outcome. */
export function discard(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    console.warn('[extensions] failed to clear away', folder, error);
  }
}

export function failingAs<Result>(failure: string, step: () => Result): Result {
  try {
    return step();
  } catch (cause) {
    throw new Error(`${failure}: ${errorMessage(cause)}`, { cause });
  }
}
