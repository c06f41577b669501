// A sandboxed command can plant links wherever it can write, and change them at any moment. Whatever decides
// what the next command may see must therefore never follow a link that lies in such a folder.

import { lstatSync, readlinkSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';

const MAX_LINKS = 40;

/** For normalised absolute POSIX paths. It runs thousands of times for one command, hence no `path.relative`. */
export function liesIn(folders: string[], path: string): boolean {
  return folders.some((folder) => path === folder || path.startsWith(folder === '/' ? folder : `${folder}/`));
}

/** The real path; but once the way enters an `untrusted` folder, the rest of it is taken as it is written. */
export function followLinks(path: string, untrusted: string[] = [], readLink = linkTarget): string {
  const ahead = resolve(path).split('/');
  let reached = '/';
  for (let links = 0; ahead.length > 0 && links < MAX_LINKS && !liesIn(untrusted, reached); ) {
    reached = join(reached, ahead.shift() ?? '');
    const target = liesIn(untrusted, reached) ? null : readLink(reached);
    if (target === null) continue;
    links++;
    ahead.unshift(...target.split('/'));
    reached = isAbsolute(target) ? '/' : dirname(reached);
  }
  // No step may lead out of the untrusted folder again: where ".." ends depends on the links before it.
  return join(reached, ...ahead.filter((step) => step !== '..'));
}

/** What a link says, or null for anything else. */
export function linkTarget(path: string): string | null {
  try {
    return lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() ? readlinkSync(path) : null;
  } catch {
    return null;
  }
}
