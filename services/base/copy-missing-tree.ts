import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { renameWithRetry } from './atomic-file';

/** Installs built-in files for the user. A file that is there already may hold the user's edits, and stays. */
export function copyMissingTree(source: string, target: string, logTag: string): void {
  const entry = statSync(source, { throwIfNoEntry: false });
  if (entry?.isDirectory()) {
    mkdirSync(target, { recursive: true });
    for (const name of readdirSync(source)) copyMissingTree(join(source, name), join(target, name), logTag);
  } else if (entry?.isFile() && !existsSync(target)) {
    try {
      // Half a file, left by a kill, would count as the user's.
      const draft = `${target}.tmp`;
      // Written anew with the owner's write permission: a copy of a read-only resource could not be edited.
      writeFileSync(draft, readFileSync(source), { mode: entry.mode | 0o200 });
      renameWithRetry(draft, target);
    } catch (error) {
      console.error(`${logTag} failed to copy ${source}:`, error);
    }
  }
}
