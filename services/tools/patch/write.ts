import { randomUUID } from 'node:crypto';
import { accessSync, constants, mkdirSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { errorMessage, renameWithRetry, writeFileAtomic } from '#services/base';

export type FileChange =
  | { kind: 'add'; file: string; text: string }
  | { kind: 'update'; file: string; text: string; before: string }
  | { kind: 'delete'; file: string };

type Step = () => void;

/** Makes all of the changes. When one fails, those before it are taken back and its error is thrown. */
export function writeChanges(changes: FileChange[]): void {
  const undo: Step[] = [];
  const finish: Step[] = [];
  try {
    for (const change of changes) {
      if (change.kind === 'add') create(change.file, change.text, undo);
      else if (change.kind === 'update') overwrite(change.file, change.text, change.before, undo);
      else finish.push(setAside(change.file, undo));
    }
  } catch (error) {
    const failures = runAll(undo.reverse());
    if (failures.length === 0) throw error;
    throw new Error(`${errorMessage(error)}. The patch could not be taken back in full: ${failures.join('; ')}`);
  }
  for (const failure of runAll(finish)) console.warn('[apply-patch] a deleted file was left behind:', failure);
}

function create(file: string, text: string, undo: Step[]): void {
  const newFolder = mkdirSync(dirname(file), { recursive: true });
  if (newFolder) undo.push(() => rmSync(newFolder, { recursive: true }));
  // The name is claimed first, so that taking back a failed write removes no file but this one.
  writeFileSync(file, '', { flag: 'wx' });
  undo.push(() => rmSync(file));
  writeFileSync(file, text);
}

function overwrite(file: string, text: string, before: string, undo: Step[]): void {
  // Writing the files before this one takes a while, in which an editor may have saved it.
  if (readFileSync(file, 'utf8') !== before) {
    throw new Error(`${basename(file)} changed while the patch was being applied. Read it again`);
  }
  undo.push(() => {
    if (readFileSync(file, 'utf8') !== before) replaceText(file, before);
  });
  replaceText(file, text);
}

/** A crash must not cost the old text, so a new file takes the place of the old one wherever it can be its equal. */
function replaceText(file: string, text: string): void {
  accessSync(file, constants.W_OK);
  const path = realpathSync(file);
  const { mode, uid, gid, nlink } = statSync(path);
  const isOnlyOurs = uid === process.getuid?.() && gid === process.getgid?.() && nlink === 1;
  if (isOnlyOurs && isWritable(dirname(path))) writeFileAtomic(path, text, { mode: mode & 0o7777 });
  else writeFileSync(path, text);
}

function isWritable(folder: string): boolean {
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Until the whole patch is through, a deleted file only has another name. Answers the step that removes it. */
function setAside(file: string, undo: Step[]): Step {
  const aside = join(dirname(file), `.deleted-${randomUUID()}`);
  renameWithRetry(file, aside);
  undo.push(() => renameWithRetry(aside, file));
  return () => rmSync(aside);
}

/** Answers the messages of the steps that failed. */
function runAll(steps: Step[]): string[] {
  return steps.flatMap((step) => {
    try {
      step();
      return [];
    } catch (error) {
      return [errorMessage(error)];
    }
  });
}
