import { closeSync, constants, openSync, readSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { followLinks, liesIn } from './links';

const POINTER_MAX_BYTES = 4096;

/**
 * The `.git` folder of the repository of which `root` is a linked worktree, or null.
 *
 * The command itself can write the `.git` file that names this folder. So the file is believed only when the
 * repository names the worktree in return, from a place that no command of this workspace can have written.
 */
export function repositoryOfWorktree(root: string, writable: string[]): string | null {
  const gitFile = join(root, '.git');
  const named = readPointer(gitFile).match(/^gitdir: (.+)$/)?.[1];
  if (!named) return null;

  const record = resolve(root, named);
  // The outermost `.git`: one inside it could have been made through an earlier answer of this function.
  const [, gitFolder, rest = ''] = record.match(/^(.*?\/\.git)\/(.*)$/) ?? [];
  if (!gitFolder || !/^worktrees\/[^/]+$/.test(rest)) return null;
  if (liesIn(writable, record) || followLinks(record, writable) !== record) return null;

  return resolve(record, readPointer(join(record, 'gitdir'))) === gitFile ? gitFolder : null;
}

/** The text of a small file, or "". A link, a named pipe or a huge file in its place does no harm. */
function readPointer(path: string): string {
  let file: number | undefined;
  try {
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const bytes = Buffer.alloc(POINTER_MAX_BYTES);
    return bytes.toString('utf8', 0, readSync(file, bytes)).trimEnd();
  } catch {
    return '';
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
