// Puts another file in the place of the database, for restores and encryption changes.
// The path holds a whole database at every moment, so a crash leaves the old one or the new one: the old
// file gets its kept name as a second link, and one rename does the swap. Its sidecars go first, because
// SQLite would replay a stale write-ahead log into the new file without a complaint.

import { copyFileSync, existsSync, linkSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorMessage, flushFolder, renameWithRetry } from '#services/base';

const SIDECAR_SUFFIXES = ['-wal', '-shm', '-journal'];

export interface Swap {
  /** Opens the failure's message, as in "Database restore". */
  operation: string;
  path: string;
  /** The new file: closed, checked and flushed. */
  staged: string;
  keptAs: string;
  /** Where the new file goes when the swap is taken back. */
  rejectedAs: string;
  /** Runs with the new file in place; when it throws, the swap is taken back. */
  finish(): void;
  /** Runs after any failure, once the old files are in place again. */
  undo(): void;
}

/** No connection may be open on either file. */
export function swapDatabaseFile({ operation, path, staged, keptAs, rejectedAs, finish, undo }: Swap): void {
  const undoSteps = [undo, () => rmSync(keptAs, { force: true })];
  const hadFile = existsSync(path);
  try {
    if (hadFile) keepAs(path, keptAs);

    undoSteps.push(() => moveSidecars(keptAs, path));
    moveSidecars(path, keptAs);

    renameWithRetry(staged, path);
    undoSteps.push(() => {
      moveSidecars(path, rejectedAs);
      if (!hadFile) return renameWithRetry(path, rejectedAs);
      keepAs(path, rejectedAs);
      renameWithRetry(keptAs, path);
    });
    flushFolder(dirname(path));

    finish();
  } catch (failure) {
    const errors = [failure];
    try {
      // Each step relies on the one before it, so the first that fails ends the way back.
      for (const step of undoSteps.reverse()) step();
    } catch (error) {
      errors.push(error);
    }
    const location = existsSync(keptAs) ? keptAs : path;
    const message = `${operation} failed. Original files retained at ${location}: ${errorMessage(failure)}`;
    throw new AggregateError(errors, message);
  }
}

export function removeDatabaseFile(path: string): void {
  rmSync(path, { force: true });
  removeSidecars(path);
}

export function removeSidecars(path: string): void {
  for (const suffix of SIDECAR_SUFFIXES) rmSync(path + suffix, { force: true });
}

/** The present moment in a form that every file system takes: 2025-01-31T12-34-56-789Z. */
export function fileTimestamp(): string {
  return new Date().toISOString().replace(/[:.]/g, '-');
}

function keepAs(path: string, name: string): void {
  try {
    linkSync(path, name);
  } catch {
    copyFileSync(path, name);
  }
}

function moveSidecars(from: string, to: string): void {
  for (const suffix of SIDECAR_SUFFIXES) {
    if (existsSync(from + suffix)) renameWithRetry(from + suffix, to + suffix);
  }
}
