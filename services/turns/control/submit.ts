// Nothing here awaits: a turn that was found running is still running when its steer is handed over.

import type { DeliveryMode, FollowUp, SubmissionResult } from '#bridge';
import { notifyTaskChange } from '../async-events/task-changes';
import { createFollowUp, findByClientMessageId } from '../ledger/follow-ups';
import { invalidInput, Refusal } from '../ledger/refusal';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { SteerTarget, TurnRuntime } from '../ledger/runtime';
import { requestMatchesRecord, type Submission, validateFollowUpSubmission } from '../ledger/submission';
import { recordFollowUpAuditEvent, recordSubmissionRejected } from './audit';

/** Takes a steer or a queued message, or throws a `Refusal`. One mode is never turned into the other. */
export function submitFollowUp(mode: DeliveryMode, raw: unknown): SubmissionResult {
  // A `Refusal` thrown at any step below is recorded and then rethrown. Other errors pass through
  // unrecorded.
  try {
    const submission = validateFollowUpSubmission(raw);
    if (submission.deliveryMode !== mode) {
      throw invalidInput(`turn:${mode} requires deliveryMode ${mode}`, 'deliveryMode');
    }
    // Looked up before the turn is, so repeating a steer returns its record even when the turn has
    // ended since.
    const earlier = findEarlierAttempt(submission);
    if (earlier) return { followUp: earlier, duplicate: true };
    const { expectedTurnId } = submission;
    // The turn id alone picks the path here. Validation has already refused a steer without one
    // and a queued message with one.
    return { followUp: expectedTurnId ? steer(submission, expectedTurnId) : queue(submission), duplicate: false };
  } catch (error) {
    if (error instanceof Refusal) recordSubmissionRejected(raw, mode, error.rejection);
    throw error;
  }
}

/** Puts an accepted follow-up into the turn's inbox. Fails only when the turn does not take it. */
export function handToTurn(runtime: TurnRuntime, { id, conversationId, input, targetAgentRunId }: FollowUp): void {
  // The steer is in the inbox before listeners hear of it, so one that reacts at once can find it
  // there.
  runtime.enqueueSteer({ followUpId: id, input, targetAgentRunId });
  notifyTaskChange({ conversationId, entityId: id, kind: 'steer' });
}

/**
 * Without a client id nothing can be recognized as a repeat, and each submission makes a new
 * follow-up. An id that is used again for a different request is refused rather than answered with
 * the earlier record.
 */
function findEarlierAttempt(submission: Submission): FollowUp | null {
  const { conversationId, clientUserMessageId } = submission;
  const earlier = clientUserMessageId === null ? null : findByClientMessageId(conversationId, clientUserMessageId);
  if (earlier && !requestMatchesRecord(submission, earlier)) {
    throw new Refusal('duplicateClientMessage', 'clientUserMessageId is already bound to a different follow-up.');
  }
  return earlier;
}

/**
 * The turn and the target agent are checked before the record is created, so a steer refused by
 * either check leaves no follow-up behind.
 */
function steer(submission: Submission, expectedTurnId: string): FollowUp {
  const runtime = turnRuntimeRegistry.lookupExpected(submission.conversationId, expectedTurnId, 'steer');
  requireSteerable(runtime, submission.targetAgentRunId);
  const followUp = createFollowUp(submission);
  handToTurn(runtime, followUp);
  recordFollowUpAuditEvent(followUp, 'accepted', { correlationId: runtime.correlationId });
  return followUp;
}

/**
 * Creates the record without looking at turns. It waits there even when the task is idle, since
 * this path starts nothing.
 */
function queue(submission: Submission): FollowUp {
  const followUp = createFollowUp(submission);
  recordFollowUpAuditEvent(followUp, 'queued');
  return followUp;
}

/**
 * A null target needs no check. Of the agent's states only `unknown` and `completed` refuse the
 * steer; any other lets it through.
 */
function requireSteerable(runtime: TurnRuntime, target: SteerTarget): void {
  if (target === null) return;
  const state = runtime.classifyAgentTarget(target);
  if (state === 'unknown')
    throw new Refusal('targetNotFound', `Agent target ${target} is not part of the active turn.`);
  if (state === 'completed') throw new Refusal('targetNotSteerable', `Agent target ${target} has already completed.`);
}
