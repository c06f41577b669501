import { createHash } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';

/** A larger file is never read: its size and its time stand in for its content. */
const MAX_HASH_BYTES = 2 * 1024 * 1024;

export interface FileFingerprint {
  size: number;
  mtimeMs: number;
  /** The SHA-1 of the content, or null above `MAX_HASH_BYTES`. */
  hash: string | null;
}

/** Null for everything but a regular file that can be read. */
export function hashFileAt(absPath: string): FileFingerprint | null {
  try {
    const stats = statSync(absPath);
    if (!stats.isFile()) return null;
    const hash = stats.size > MAX_HASH_BYTES ? null : createHash('sha1').update(readFileSync(absPath)).digest('hex');
    return { size: stats.size, mtimeMs: stats.mtimeMs, hash };
  } catch {
    return null;
  }
}
