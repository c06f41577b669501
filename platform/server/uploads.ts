import { createWriteStream, mkdirSync, rmSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';

/**
 * In the address mode nobody can tell where a dropped file lies, so the page sends a copy. The returned function
 * stores it in `folder`, which is private and goes when the process ends, and answers its path.
 */
export function createUploads(folder: string): (name: string, content: Readable) => Promise<string> {
  let exists = false;

  function createFolder(): void {
    // This fails when someone else has made the folder first.
    mkdirSync(folder, { mode: 0o700 });
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
    exists = true;
  }

  return async (name, content) => {
    if (!exists) createFolder();
    // A folder for each file, so that it keeps its name beside another of the same.
    const path = join(await mkdtemp(folder + sep), basename(name).replace(/^\.{0,2}$/, 'file'));
    await pipeline(content, createWriteStream(path, { mode: 0o600 }));
    return path;
  };
}
