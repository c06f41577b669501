import { randomUUID } from 'node:crypto';
import { chmodSync, closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { sleepBlocking } from './sleep';
import { errorCode } from './values';

/** What Windows answers while a virus scanner or an indexer has the file open. */
const FILE_IN_USE_CODES = new Set(['EBUSY', 'EPERM', 'EACCES']);
const RENAME_RETRY_DELAYS_MS = [10, 20, 40, 80, 160];

/** Whatever happens meanwhile, a power loss included, the path holds all of the old text or all of the new. */
export function writeFileAtomic(path: string, text: string, { mode }: { mode?: number } = {}): void {
  const temporary = `${path}.tmp-${process.pid}-${randomUUID().slice(0, 8)}`;
  try {
    writeFlushed(temporary, text, mode);
    renameWithRetry(temporary, path);
  } catch (error) {
    ifPossible(() => rmSync(temporary));
    throw error;
  }
  if (mode !== undefined) ifPossible(() => chmodSync(path, mode));
  flushFolder(dirname(path));
}

function writeFlushed(path: string, text: string, mode?: number): void {
  const file = openSync(path, 'wx', mode);
  try {
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

export function renameWithRetry(from: string, to: string): void {
  for (let retries = 0; ; retries++) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      const delayMs = RENAME_RETRY_DELAYS_MS[retries];
      if (delayMs === undefined || !FILE_IN_USE_CODES.has(errorCode(error) ?? '')) throw error;
      sleepBlocking(delayMs);
    }
  }
}

/** Makes the renames in a folder outlast a power loss. */
export function flushFolder(path: string): void {
  ifPossible(() => {
    const folder = openSync(path, 'r');
    try {
      fsyncSync(folder);
    } finally {
      closeSync(folder);
    }
  });
}

function ifPossible(step: () => void): void {
  try {
    step();
  } catch {
    // Not every file system has modes or flushes folders, and a failed write may have left nothing to remove.
  }
}
