import { existsSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { asString, type Fields } from '#bridge';
import { isWithin } from '#services/exec';
import { type PatchOperation, parsePatch } from '#services/tools';
import { fileNameOf } from '../world-model/commands';
import { buildFileIndex } from '../world-model/file-index';
import { relativePath, resolveFrom, shellDirectory, type TaskWorkspace } from '../world-model/paths';
import { type RepairEdit, type RepairNote, serializeOps } from './edit';

/** A name from the disk goes into a command only when neither the shell nor the program can read more into it. */
const PLAIN_PATH = /^[\w.][\w./-]*$/;

export interface Call {
  toolName: string;
  args: Fields;
}

/** For a path that was refused by its form: gives it forward slashes and makes it relative to the workspace. */
export function deriveNormalizeEdit(
  call: Call,
  path: string,
  { workspaceRoot }: TaskWorkspace,
): RepairEdit | undefined {
  let candidate = path.replaceAll('\\', '/');
  if (isAbsolute(candidate) || /^[a-z]:/i.test(candidate)) {
    if (!isAbsolute(candidate) || !isWithin(workspaceRoot, candidate)) return undefined;
    candidate = relativePath(workspaceRoot, candidate);
  }
  return candidate ? applyPathRewrite(call, path, candidate, 'normalize-path') : undefined;
}

/** For a file that is not there: tries forward slashes, and then the one file of that name in the workspace. */
export function deriveRelocateEdit(call: Call, path: string, task: TaskWorkspace): RepairEdit | undefined {
  const { workspaceRoot } = task;
  const isPatch = call.toolName === 'apply_patch';
  const directory = isPatch ? workspaceRoot : shellDirectory(task, asString(call.args.cwd));
  if (!directory) return undefined;

  const slashed = path.replaceAll('\\', '/');
  const file = slashed !== path && resolveFrom(workspaceRoot, directory, slashed);
  if (file && existsSync(file)) return applyPathRewrite(call, path, slashed, 'normalize-path');

  if (isPatch && !parsePatch(call.args.patch).every((op) => op.path !== path || provesItsFile(op))) return undefined;
  const match = findByBasename(task, fileNameOf(path));
  const found = match && relativePath(directory, join(workspaceRoot, match));
  if (!found || (!isPatch && !PLAIN_PATH.test(found))) return undefined;
  return applyPathRewrite(call, path, found, 'resolve-basename');
}

/** A deletion, or a hunk that only appends, would succeed on any file that happens to have the name. */
function provesItsFile(op: PatchOperation): boolean {
  return (
    op.kind === 'update' && op.hunks.every(({ body }) => body.some(({ tag, text }) => tag !== 'add' && text.trim()))
  );
}

/** The one file of that name. After a walk that ended early, nobody knows whether there is another. */
function findByBasename(task: TaskWorkspace, name: string): string | undefined {
  const { entries, capped } = buildFileIndex(task, { fresh: true });
  const matches = entries.filter(({ base }) => base === name);
  return !capped && matches.length === 1 ? matches[0]?.rel : undefined;
}

function applyPathRewrite({ toolName, args }: Call, from: string, to: string, kind: RepairNote['kind']): RepairEdit {
  const note = { kind, detail: `"${from}" → "${to}"${kind === 'resolve-basename' ? ' (unique basename match)' : ''}` };
  if (toolName === 'apply_patch') {
    const ops = parsePatch(args.patch).map((op) => (op.path === from ? { ...op, path: to } : op));
    return { args: { ...args, patch: serializeOps(ops) }, note };
  }
  // Whole words only: "a.c" also stands in "data.c", which is another file.
  const command = String(args.command).replace(/[^\s"']+/g, (word) => (word === from ? to : word));
  return { args: { ...args, command }, note };
}
