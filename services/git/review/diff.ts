import { lstat, readFile, readlink } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ReviewDiff } from '#bridge';
import { requireInWorkspace } from '../files/confinement';
import { looksBinary, TEXT_READ_CAP } from '../files/text';
import { gitOutput, runGit } from '../run-git';
import { DIFF, pathspec, topFolder } from './repository';

const NOT_SHOWN = ['Binary file not shown'];

/** Without `path`, the diff of the whole repository. */
export async function readDiff(cwd: string, path?: string, staged = false): Promise<ReviewDiff> {
  const paths = path === undefined ? [] : [pathspec(path)];
  const diff = await gitOutput([...DIFF, ...(staged ? ['--cached'] : []), '--', ...paths], cwd, 'diff failed');
  if (diff !== '' || path === undefined || staged) return { diff, untracked: false };
  const isTracked = (await runGit(['ls-files', '--error-unmatch', '--', ...paths], cwd)).code === 0;
  return isTracked ? { diff, untracked: false } : { diff: await untrackedDiff(cwd, path), untracked: true };
}

/** Git shows nothing for a file it does not know. Empty when the file cannot be read. */
async function untrackedDiff(cwd: string, path: string): Promise<string> {
  // Only the folder is confined: the file itself may be a link, which is shown and not followed.
  const folder = requireInWorkspace(dirname(path), await topFolder(cwd));
  const header = [`diff --git a/${path} b/${path}`, 'new file', '--- /dev/null', `+++ b/${path}`];
  const lines = await addedLines(join(folder, basename(path))).catch(() => undefined);
  return lines ? header.concat(lines).join('\n') : '';
}

async function addedLines(file: string): Promise<string[] | undefined> {
  const stats = await lstat(file);
  if (stats.isSymbolicLink()) return asAdded(await readlink(file));
  if (!stats.isFile()) return undefined;
  if (stats.size > TEXT_READ_CAP) return NOT_SHOWN;
  const bytes = await readFile(file);
  return looksBinary(bytes) ? NOT_SHOWN : asAdded(bytes.toString());
}

function asAdded(text: string): string[] {
  return text.split('\n').map((line) => `+${line}`);
}
