/*
 * Keeps the spill folder within a limit of age and a limit of total size. The text files are
 * listed with size and time, sorted oldest first, and walked once while a running total shrinks
 * with each deletion.
 */
import { lstatSync, readdirSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { ifReadable } from '#services/base';
import { spillDir } from './spill';

const SPILL_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;
const SPILL_MAX_TOTAL_BYTES = 256 * 1024 * 1024;

interface SpillGcOutcome {
  scanned: number;
  deletedByAge: number;
  deletedBySize: number;
  remainingBytes: number;
}

/** Deletes the spill files that are too old, and then the oldest until the rest is small enough. */
export function gcSpillDir(): SpillGcOutcome {
  const files = spillFiles(spillDir()).sort((a, b) => a.modifiedAt - b.modifiedAt);
  const remainingBytes = files.reduce((sum, file) => sum + file.size, 0);
  const outcome = { scanned: files.length, deletedByAge: 0, deletedBySize: 0, remainingBytes };
  for (const { path, size, modifiedAt } of files) {
    const isTooOld = Date.now() - modifiedAt > SPILL_MAX_AGE_MS;
    // Stopping here relies on the sort: every later file is at least as new, and the total already
    // fits.
    if (!isTooOld && outcome.remainingBytes <= SPILL_MAX_TOTAL_BYTES) break;
    try {
      unlinkSync(path);
      outcome[isTooOld ? 'deletedByAge' : 'deletedBySize']++;
      outcome.remainingBytes -= size;
    } catch {
      // The file still counts, and the next run tries again.
    }
  }
  return outcome;
}

function spillFiles(folder: string) {
  const names = ifReadable(() => readdirSync(folder)) ?? [];
  return names.flatMap((name) => {
    const path = join(folder, name);
    // `lstatSync` does not follow links, so a symbolic link is no file here and is neither counted
    // nor deleted.
    const status = name.endsWith('.txt') ? ifReadable(() => lstatSync(path)) : undefined;
    return status?.isFile() ? [{ path, size: status.size, modifiedAt: status.mtimeMs }] : [];
  });
}
