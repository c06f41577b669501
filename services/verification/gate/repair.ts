// Mends the mechanical faults of a call, one edit at a time, so that no model round is spent on them.

import type { Fields } from '#bridge';
import type { TaskWorkspace } from '../world-model/paths';
import type { RepairEdit, RepairNote } from './edit';
import { deriveReanchorEdit } from './reanchor';
import { type Call, deriveNormalizeEdit, deriveRelocateEdit } from './repair-path';
import { validateArgs } from './validate';
import { isBlocking, type WorldModelViolation } from './verdict';

/**
 * An edit is derived only while fewer than eight notes exist. Arguments that come out of the
 * eighth edit are still validated once more, so a call mended by exactly eight edits succeeds.
 */
const MAX_EDITS = 8;

type RepairResult =
  { outcome: 'repaired'; args: Fields; notes: RepairNote[]; editsUsed: number } | { outcome: 'verdict' };

/**
 * Alternates validation and one edit until nothing blocks. A call that was fine from the start
 * also comes back as 'repaired', with no notes and the arguments as sent. When the loop ends
 * early, the edits made so far are dropped and the result holds only 'verdict'.
 */
export function repairToolCall(toolName: string, sent: Fields, task: TaskWorkspace): RepairResult {
  const visited = new Set<string>();
  const notes: RepairNote[] = [];
  let args = sent;
  // Two edits that undo each other would otherwise loop, so arguments already validated, compared
  // by their JSON text, end the attempt.
  while (!visited.has(JSON.stringify(args))) {
    visited.add(JSON.stringify(args));
    const { applicable, violations } = validateArgs(toolName, args, task);
    if (applicable) return { outcome: 'repaired', args, notes, editsUsed: notes.length };

    const violation = violations.find((violation) => isBlocking(violation) && violation.repairable);
    const edit = violation && notes.length < MAX_EDITS && deriveEdit({ toolName, args }, violation, task);
    if (!edit) break;
    args = edit.args;
    notes.push(edit.note);
  }
  return { outcome: 'verdict' };
}

function deriveEdit(call: Call, violation: WorldModelViolation, task: TaskWorkspace): RepairEdit | undefined {
  const { kind, path = '' } = violation;
  if (kind === 'within-workspace') return deriveNormalizeEdit(call, path, task);
  if (kind === 'exists') return deriveRelocateEdit(call, path, task);
  return kind === 'anchors' ? deriveReanchorEdit(call.args, violation, task) : undefined;
}
