import { mkdtempSync, rmSync } from 'node:fs';
import { appendFile, mkdtemp, writeFile } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';

/** Copies of the user's files, in a private folder below `temp` that goes when the process ends. */
export function createUploads(temp: string) {
  const begun = new Set<string>();
  let folder: string | undefined;

  function createFolder(): string {
    const created = mkdtempSync(join(temp, 'oskavel-uploads-'));
    process.once('exit', () => rmSync(created, { recursive: true, force: true }));
    return created;
  }

  return {
    async begin(name: string): Promise<string> {
      folder ??= createFolder();
      // A folder for each file, so that it keeps its name beside another of the same.
      const path = join(await mkdtemp(folder + sep), basename(name).replace(/^\.{0,2}$/, 'file'));
      await writeFile(path, '', { mode: 0o600 });
      begun.add(path);
      return path;
    },
    async append(path: string, base64: string): Promise<void> {
      if (!begun.has(path)) throw new Error('No such upload');
      await appendFile(path, base64, 'base64');
    },
  };
}
