// A flat list of the workspace's files. The walk holds up the whole back end, so it is bounded in entries and in time,
// and its result is kept until the conversation next writes.

import { type Dirent, opendirSync } from 'node:fs';
import { join } from 'node:path';
import { perRun } from '#platform';
import { getLastWriteAt } from './observations';
import type { TaskWorkspace } from './paths';

/** Hidden directories are skipped as well. */
const WALK_DIR_SKIP = new Set(['node_modules', 'dist', 'out', 'build', 'coverage']);
const WALK_ENTRY_CAP = 20_000;
const WALK_LIMIT_MS = 250;
/** A workspace this small is always walked whole, however busy the machine is. */
const UNTIMED_ENTRIES = 100;
const MAX_CACHED_INDEXES = 8;

export interface FileIndexEntry {
  /** Relative to the workspace, with "/". */
  rel: string;
  base: string;
}

export interface FileIndex {
  entries: FileIndexEntry[];
  /** The walk ended early, so a file that is not listed may still exist. */
  capped: boolean;
}

interface CachedIndex extends FileIndex {
  conversationId: string;
  builtAtWrite: number | null;
  builtFor: WeakRef<TaskWorkspace>;
}

/** One for each workspace, least recently used first. */
const indexes = perRun(() => new Map<string, CachedIndex>());

/**
 * A kept index misses what the user has changed since. With `fresh`, it serves only the very `task` object that it was
 * built for, so that the checks of one tool call see the disk as it is and still share one walk.
 */
export function buildFileIndex(task: TaskWorkspace, { fresh = false } = {}): FileIndex {
  const { workspaceRoot, conversationId } = task;
  const builtAtWrite = getLastWriteAt(conversationId);
  const kept = indexes().get(workspaceRoot);
  const isCurrent = kept?.conversationId === conversationId && kept.builtAtWrite === builtAtWrite;
  const index =
    isCurrent && (!fresh || kept.builtFor.deref() === task)
      ? kept
      : { ...walk(workspaceRoot), conversationId, builtAtWrite, builtFor: new WeakRef(task) };

  indexes().delete(workspaceRoot);
  indexes().set(workspaceRoot, index);
  for (const root of [...indexes().keys()].slice(0, -MAX_CACHED_INDEXES)) indexes().delete(root);
  return index;
}

function walk(root: string): FileIndex {
  const deadline = performance.now() + WALK_LIMIT_MS;
  const entries: FileIndexEntry[] = [];
  const folders = [''];
  let count = 0;
  const isLate = () => count > UNTIMED_ENTRIES && performance.now() > deadline;
  for (const folder of folders) {
    if (isLate()) return { entries, capped: true };
    for (const entry of listing(join(root, folder))) {
      if (++count > WALK_ENTRY_CAP || isLate()) return { entries, capped: true };
      const { name } = entry;
      if (!entry.isDirectory()) entries.push({ rel: folder + name, base: name });
      else if (!name.startsWith('.') && !WALK_DIR_SKIP.has(name)) folders.push(`${folder}${name}/`);
    }
  }
  return { entries, capped: false };
}

/** Piece by piece, since one directory alone may hold far more than the cap. One that cannot be read is empty. */
function* listing(folder: string): Generator<Dirent> {
  try {
    const dir = opendirSync(folder, { bufferSize: 256 });
    try {
      for (let entry = dir.readSync(); entry; entry = dir.readSync()) yield entry;
    } finally {
      dir.closeSync();
    }
  } catch {
    return;
  }
}
