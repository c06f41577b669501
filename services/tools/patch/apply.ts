// A patch applies whole or not at all: every path is checked and every new text computed before the first write.

import { isUtf8 } from 'node:buffer';
import { lstatSync, readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative } from 'node:path';
import { errorMessage } from '#services/base';
import { confineToWorkspace, resolveWorkspaceRelative } from '#services/exec';
import { applyHunks } from './hunks';
import { type PatchOperation, parsePatch } from './parse';
import { type FileChange, writeChanges } from './write';

const DIRECTIVES = { add: 'Add File', update: 'Update File', delete: 'Delete File' };
const SIGNS = { add: '+', update: '~', delete: '-' };

/** An operation with the real path of its file and, for an update, the text on disk. */
interface CheckedOperation {
  operation: PatchOperation;
  file: string;
  text?: string;
}

/** Never throws: a failure is a result that begins with "Error:". */
export function executeApplyPatch({ patch }: { patch?: unknown }, workspaceRoot: string): { result: string } {
  try {
    const operations = parsePatch(patch);
    writeChanges(planChanges(operations.map((operation) => check(operation, workspaceRoot))));
    return { result: summaryOf(operations) };
  } catch (error) {
    return { result: `Error: ${errorMessage(error)}` };
  }
}

/** The absolute path, or null when it is refused. It goes by the path's text alone and follows no link. */
export function resolvePathWithinWorkspace(workspaceRoot: string, candidate: string): string | null {
  if (candidate.trim() === '' || candidate.split(/[\\/]/).includes('..')) return null;
  const target = resolveWorkspaceRelative(candidate, workspaceRoot);
  const way = relative(workspaceRoot, target);
  return way === '' || way.startsWith('..') || isAbsolute(way) ? null : target;
}

function check(operation: PatchOperation, workspaceRoot: string): CheckedOperation {
  const file = realFile(operation, workspaceRoot);
  if (!file) throw new Error(`path "${operation.path}" escapes the workspace root or is invalid`);
  const entry = lstatSync(file, { throwIfNoEntry: false });
  if (operation.kind === 'add') {
    if (entry) throw refusal(operation, 'file already exists');
    return { operation, file };
  }
  if (!entry) throw refusal(operation, 'file does not exist');
  if (!entry.isFile() && !entry.isSymbolicLink()) throw refusal(operation, 'not a regular file');
  if (operation.kind === 'delete') return { operation, file };

  const bytes = readFileSync(file);
  if (!isUtf8(bytes)) throw refusal(operation, 'file is not valid UTF-8 text');
  return { operation, file, text: bytes.toString() };
}

/** Patches run outside the sandbox, so no link may lead them out of the workspace. */
function realFile({ kind, path }: PatchOperation, workspaceRoot: string): string | null {
  const target = resolvePathWithinWorkspace(workspaceRoot, path);
  if (!target) return null;
  if (kind !== 'delete') return confineToWorkspace(target, workspaceRoot);
  // Deleting a link removes the link itself, wherever it points.
  const folder = confineToWorkspace(dirname(target), workspaceRoot);
  return folder && join(folder, basename(target));
}

function planChanges(operations: CheckedOperation[]): FileChange[] {
  // Several blocks may name one file, and each goes on from what the one before it left.
  const textsSoFar = new Map<string, string | undefined>();
  return operations.map(({ operation, file, text }) => {
    if (operation.kind === 'add')
      return { kind: 'add', file, text: operation.lines.map((line) => line + '\n').join('') };
    const before = textsSoFar.has(file) ? textsSoFar.get(file) : text;
    if (operation.kind === 'delete') {
      textsSoFar.set(file, undefined);
      return { kind: 'delete', file };
    }
    if (before === undefined) throw refusal(operation, 'file does not exist');
    const after = applyHunks(before, operation.hunks);
    textsSoFar.set(file, after);
    return { kind: 'update', file, text: after, before };
  });
}

function refusal({ kind, path }: PatchOperation, reason: string): Error {
  return new Error(`${DIRECTIVES[kind]} "${path}": ${reason}`);
}

function summaryOf(operations: PatchOperation[]): string {
  const count = (wanted: PatchOperation['kind']) => operations.filter(({ kind }) => kind === wanted).length;
  const header = `Applied ${operations.length} change(s): +${count('add')}, ~${count('update')}, -${count('delete')}`;
  return [header, ...operations.map(({ kind, path }) => `${SIGNS[kind]} ${path}`)].join('\n');
}
