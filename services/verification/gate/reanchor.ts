// Mends a hunk whose lines differ from those of the file only in the white space around them.

import type { Fields } from '#bridge';
import { type PatchHunk, parsePatch, resolvePathWithinWorkspace } from '#services/tools';
import type { TaskWorkspace } from '../world-model/paths';
import { linesOf, readWorkspaceText } from './dry-run';
import { type RepairEdit, serializeOps } from './edit';
import type { WorldModelViolation } from './verdict';

export function deriveReanchorEdit(
  args: Fields,
  { opIndex = -1, hunkIndex = -1 }: WorldModelViolation,
  { workspaceRoot }: TaskWorkspace,
): RepairEdit | undefined {
  const ops = parsePatch(args.patch);
  const op = ops[opIndex];
  if (op?.kind !== 'update') return undefined;
  const hunk = op.hunks[hunkIndex];
  const file = resolvePathWithinWorkspace(workspaceRoot, op.path);
  const fileLines = linesOf((file && readWorkspaceText(workspaceRoot, file)) ?? '');
  const start = hunk ? trimMatchIndex(fileLines, hunk) : -1;
  if (!hunk || start < 0) return undefined;

  op.hunks[hunkIndex] = reanchorHunk(hunk, fileLines, start);
  const detail = `hunk ${hunkIndex + 1} of "${op.path}" re-anchored to line ${start + 1} (whitespace-only mismatch)`;
  return { args: { ...args, patch: serializeOps(ops) }, note: { kind: 'reanchor-whitespace', detail } };
}

/** Where the hunk fits apart from white space, or -1 when it fits nowhere or in several places. */
function trimMatchIndex(fileLines: string[], { body }: PatchHunk): number {
  // With a line end on either side, the block can only match whole lines.
  const framed = (lines: string[]) => `\n${lines.map((line) => line.trim()).join('\n')}\n`;
  const text = framed(fileLines);
  const block = framed(body.filter(({ tag }) => tag !== 'add').map((line) => line.text));
  const offset = text.indexOf(block);
  if (offset < 0 || text.includes(block, offset + 1)) return -1;
  return text.slice(0, offset).split('\n').length - 1;
}

/** An added line takes over the correction of the indentation that the line before it needed. */
function reanchorHunk(hunk: PatchHunk, fileLines: string[], start: number): PatchHunk {
  let next = start;
  let written = '';
  let actual = '';
  const body = hunk.body.map(({ tag, text }) => {
    if (tag === 'add') return { tag, text: text.startsWith(written) ? actual + text.slice(written.length) : text };
    const fileLine = fileLines[next++] ?? '';
    written = indentOf(text);
    actual = indentOf(fileLine);
    return { tag, text: fileLine };
  });
  return { ...hunk, body };
}

function indentOf(line: string): string {
  return line.slice(0, line.length - line.trimStart().length);
}
