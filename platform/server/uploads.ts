import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';

/**
 * In the address mode nobody can tell where a dropped file lies, so the page sends a copy. The returned function
 * stores it in a private folder below `temp`, which goes when the process ends, and answers its path.
 */
export function createUploads(temp: string): (name: string, content: Readable) => Promise<string> {
  let folder: string | undefined;

  function createFolder(): string {
    const created = mkdtempSync(join(temp, 'oskavel-uploads-'));
    process.once('exit', () => rmSync(created, { recursive: true, force: true }));
    return created;
  }

  return async (name, content) => {
    folder ??= createFolder();
    // A folder for each file, so that it keeps its name beside another of the same.
    const path = join(await mkdtemp(folder + sep), basename(name).replace(/^\.{0,2}$/, 'file'));
    await pipeline(content, createWriteStream(path, { mode: 0o600 }));
    return path;
  };
}
