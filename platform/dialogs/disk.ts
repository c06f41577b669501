// The disk as the chooser sees it. All knowledge of how paths are written stays here, on the system they belong to.

import type { Dirent } from 'node:fs';
import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Entry, Listing, Place } from './calls';

const byName = new Intl.Collator(undefined, { numeric: true }).compare;

export async function locate(folder: string, typed: string): Promise<Place> {
  // An absolute `typed` makes `resolve` ignore `folder`; otherwise `../b` typed in `/home/a` gives
  // `/home/b`.
  const path = resolve(folder, expand(typed));
  const place = (kind: Place['kind']) => ({ path, name: basename(path), kind });
  try {
    return place((await stat(path)).isDirectory() ? 'folder' : 'file');
  } catch (error) {
    // A missing path is `free` only if its parent is a folder: with `/a` present, `/a/new.txt` is
    // free, but `/a/b/new.txt` fails while `/a/b` is missing.
    const above = await stat(dirname(path)).catch(() => undefined);
    if (codeOf(error) === 'ENOENT' && above?.isDirectory()) return place('free');
    throw explained(error, 'open', path);
  }
}

export async function listFolder(typed: string): Promise<Listing> {
  const path = resolve(expand(typed));
  const found = await readdir(path, { withFileTypes: true }).catch((error) => {
    throw explained(error, 'open', path);
  });
  // Entries that cannot be chosen come back undefined and are dropped. In the sort, a folder
  // against a file gives 0 - 1 = -1, so folders lead and names decide only within each group.
  const entries = (await Promise.all(found.map((dirent) => entryOf(path, dirent))))
    .filter((entry) => entry !== undefined)
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || byName(a.name, b.name));
  // Only the root is its own parent. Its path already ends in a separator, so adding one would
  // turn `/etc` into `//etc`.
  if (dirname(path) === path) return { path, name: path, prefix: path, entries };
  return { path, name: basename(path), prefix: path + sep, parent: dirname(path), entries };
}

export async function createFolder(parent: string, name: string): Promise<string> {
  const path = join(parent, name);
  // Joining normalises the path, so a name that is not one plain part comes back changed: `a/b`
  // ends in `b`, and `..` or an empty name in the name of an existing folder.
  if (basename(path) !== name) throw new Error(`A folder cannot be named “${name}”.`);
  await mkdir(path).catch((error) => {
    throw explained(error, 'create', path);
  });
  return path;
}

function expand(typed: string): string {
  if (typed.startsWith('file://')) return fileURLToPath(typed);
  // Only a `~` that stands alone or before a separator means the home folder; `~bob` stays as
  // typed.
  return typed.replace(/^~(?=$|[/\\])/, homedir);
}

/** A link counts as what it leads to. Broken links, pipes and devices are nothing to choose. */
async function entryOf(folder: string, dirent: Dirent): Promise<Entry | undefined> {
  const { name } = dirent;
  const target = dirent.isSymbolicLink() ? await stat(join(folder, name)).catch(() => undefined) : dirent;
  if (target?.isDirectory() || target?.isFile()) return { name, isFolder: target.isDirectory() };
}

/**
 * When creating, ENOENT means that the parent is missing, so that sentence names the folder above
 * `path`.
 */
function explained(error: unknown, action: 'open' | 'create', path: string): Error {
  const denied = `You have no permission to ${action} ${path}.`;
  const sentences: Record<string, string> = {
    EACCES: denied,
    EPERM: denied,
    ENOENT: `${action === 'open' ? path : dirname(path)} does not exist.`,
    ENOTDIR: `${path} is not a folder.`,
    EEXIST: `${path} exists already.`,
  };
  return new Error(sentences[codeOf(error)] ?? `Cannot ${action} ${path} (${codeOf(error)}).`);
}

function codeOf(error: unknown): string {
  return (error as NodeJS.ErrnoException).code ?? 'unknown reason';
}
