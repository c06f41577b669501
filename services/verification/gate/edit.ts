/*
 * Writes parsed patch operations back as patch text, so that a changed operation can go into a
 * call again, and defines how such an edit is reported.
 */
import type { Fields } from '#bridge';
import type { PatchOperation } from '#services/tools';

const PREFIXES = { keep: ' ', add: '+', remove: '-' };

export interface RepairNote {
  kind: 'normalize-path' | 'resolve-basename' | 'reanchor-whitespace';
  /** One line for the model. */
  detail: string;
}

export interface RepairEdit {
  /** All arguments of the call, after the edit. */
  args: Fields;
  note: RepairNote;
}

export function serializeOps(ops: PatchOperation[]): string {
  return ['*** Begin Patch', ...ops.flatMap(blockOf), '*** End Patch'].join('\n');
}

function blockOf(op: PatchOperation): string[] {
  if (op.kind === 'delete') return [`*** Delete File: ${op.path}`];
  // Added lines get their "+" here, so an empty line becomes a lone "+".
  if (op.kind === 'add') return [`*** Add File: ${op.path}`, ...op.lines.map((line) => `+${line}`)];
  // A hunk without an anchor still needs its bare "@@" to stand apart from the one before.
  const hunks = op.hunks.flatMap(({ anchor, body }) => [
    anchor ? `@@ ${anchor}` : '@@',
    ...body.map(({ tag, text }) => PREFIXES[tag] + text),
  ]);
  return [`*** Update File: ${op.path}`, ...hunks];
}
