import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

/** Every existing file of that name, in the order of the PATH. Whether it can be run is not asked. */
export function findAllOnPath(name: string, path = process.env.PATH, platform: string = process.platform): string[] {
  const windows = platform === 'win32';
  const suffixes = windows ? (process.env.PATHEXT || '.exe;.cmd;.bat').split(';') : [''];
  return pathEntries(path, platform)
    .flatMap((entry) => suffixes.map((suffix) => resolve(entry, name + suffix)))
    .filter((candidate) => existsSync(candidate));
}

export function findOnPath(name: string, path?: string, platform?: string): string | null {
  return findAllOnPath(name, path, platform)[0] ?? null;
}

export function pathEntries(path = process.env.PATH, platform: string = process.platform): string[] {
  return (path ?? '').split(platform === 'win32' ? ';' : ':').filter(Boolean);
}
