// What the user does with follow-ups that no turn has taken. Each action throws a `Refusal` when it cannot be done.

import type { Fields, FollowUp, RejectionReason } from '#bridge';
import { errorMessage, isRecord } from '#services/base';
import { getFollowUp, reorderQueuedFollowUps, transitionFollowUp, updateFollowUpInput } from '../ledger/follow-ups';
import { validateTurnInputItems } from '../ledger/input';
import { invalidInput, isStrictId, Refusal, requireId, unknownKey } from '../ledger/refusal';
import { turnRuntimeRegistry } from '../ledger/registry';
import { type AuditOptions, recordFollowUpAuditEvent, recordQueueReordered } from './audit';
import { handToTurn } from './submit';

/**
 * Only the two ids have been checked; the other fields are still raw, and each action validates
 * its own.
 */
type ManagementRequest = Fields & { conversationId: string; followUpId?: string };

export function updateFollowUp(raw: unknown): FollowUp {
  const request = validateManagementRequest(raw, ['followUpId', 'input']);
  // Checked before the lookup, so malformed input is reported as such even when the follow-up is
  // gone.
  const input = validateTurnInputItems(request.input);
  const { id } = ownedFollowUp(request);
  const updated = refusingAs('staleFollowUp', () => updateFollowUpInput(id, input));
  recordFollowUpAuditEvent(updated, 'edited');
  return updated;
}

export function reorderFollowUps(raw: unknown): FollowUp[] {
  const { conversationId, orderedIds } = validateManagementRequest(raw, ['orderedIds']);
  // A repeated id makes the set smaller than the list: ['a', 'b', 'a'] gives 2 against 3. Whether
  // the ids are those of the queue is left to the ledger.
  if (!Array.isArray(orderedIds) || !orderedIds.every(isStrictId) || new Set(orderedIds).size < orderedIds.length) {
    const message = 'orderedIds must contain unique bounded follow-up IDs.';
    throw new Refusal('positionConflict', message, { field: 'orderedIds' });
  }
  const queue = refusingAs('positionConflict', () => reorderQueuedFollowUps(conversationId, orderedIds));
  recordQueueReordered(conversationId, queue);
  return queue;
}

/** Makes a queued follow-up a steer of the running turn. */
export function sendFollowUpNow(raw: unknown): FollowUp {
  const request = validateManagementRequest(raw, ['followUpId', 'expectedTurnId']);
  const expectedTurnId = requireId(request.expectedTurnId, 'expectedTurnId', 'send-now requires expectedTurnId');
  const { id, conversationId, status } = ownedFollowUp(request);
  if (status !== 'queued') throw new Refusal('staleFollowUp', 'Only a currently queued follow-up can be sent now.');
  // Looked up before anything is written, so a wrong or ended turn leaves the item queued.
  const runtime = turnRuntimeRegistry.lookupExpected(conversationId, expectedTurnId, 'steer');

  const audit: AuditOptions = { correlationId: runtime.correlationId, previousStatus: 'queued', action: 'send-now' };
  // Stored before the handover. The other way round, a failed write would leave the turn holding a
  // steer whose row still says queued.
  const accepted = transitionFollowUp(id, { status: 'accepted', turnId: runtime.turnId });
  try {
    handToTurn(runtime, accepted);
  } catch (error) {
    const rejection = { rejectionReason: 'turnNotRunning', rejectionMessage: errorMessage(error) } as const;
    // The item does not return to the queue: it stays stored as rejected, with the cause of the
    // failure, and the caller gets a refusal.
    recordFollowUpAuditEvent(transitionFollowUp(id, { status: 'rejected', ...rejection }), 'rejected', audit);
    const message = 'The active turn settled before the queued item could be retained.';
    throw new Refusal('turnNotRunning', message, { expectedTurnId });
  }
  // Logged only after the handover, so a failed one leaves a single 'rejected' event and no
  // 'accepted' before it.
  recordFollowUpAuditEvent(accepted, 'accepted', audit);
  return accepted;
}

export function deleteFollowUp(raw: unknown): FollowUp {
  const { id } = ownedFollowUp(validateManagementRequest(raw, ['followUpId']));
  // The ledger decides which statuses may be deleted; an accepted item, for one, is refused here.
  const deleted = refusingAs('staleFollowUp', () => transitionFollowUp(id, { status: 'deleted' }));
  recordFollowUpAuditEvent(deleted, 'deleted');
  return deleted;
}

/**
 * Refuses unknown keys instead of ignoring them. `otherKeys` names what the action allows besides
 * the conversation; allowing a key does not require it.
 */
function validateManagementRequest(raw: unknown, otherKeys: string[]): ManagementRequest {
  if (!isRecord(raw)) throw invalidInput('request must be an object');
  const field = unknownKey(raw, ['conversationId', ...otherKeys]);
  if (field !== undefined) throw invalidInput(`unsupported request field: ${field}`, field);
  // The checked ids come after the spread, so they replace the raw ones. A missing followUpId
  // passes, because reordering has none.
  return {
    ...raw,
    conversationId: requireId(raw.conversationId, 'conversationId'),
    followUpId: raw.followUpId === undefined ? undefined : requireId(raw.followUpId, 'followUpId'),
  };
}

/**
 * A missing id, an unknown one and one from another conversation get the same answer. When nothing
 * is found the comparison is with undefined, which no checked conversation id equals.
 */
function ownedFollowUp({ conversationId, followUpId }: ManagementRequest): FollowUp {
  const followUp = followUpId === undefined ? null : getFollowUp(followUpId);
  if (followUp?.conversationId === conversationId) return followUp;
  throw new Refusal('staleFollowUp', 'The follow-up no longer exists in this conversation.');
}

/**
 * Whatever `write` throws becomes a refusal with the given reason and the original message,
 * storage errors included. `write` must be synchronous, as a rejected promise would slip past the
 * catch.
 */
function refusingAs<T>(reason: RejectionReason, write: () => T): T {
  try {
    return write();
  } catch (error) {
    throw new Refusal(reason, errorMessage(error));
  }
}
