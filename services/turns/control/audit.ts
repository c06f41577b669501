// What the event log learns about follow-ups: ids, modes and counts, never their text, images or paths.

import type { DeliveryMode, Fields, FollowUp, TurnControlRejection } from '#bridge';
import { fieldsOf, isRecord, listOf } from '#services/base';
import { recordEvent } from '#services/event-log';
import { isBoundedText, MAX_ID_LENGTH } from '../ledger/refusal';

/** Bounds every list in a payload. */
const TURN_CONTROL_EVENT_ITEM_CAP = 64;

/**
 * Works as an allowlist: a refused request can carry any string as a type, and only these three
 * reach the log. It is typed unknown[] so that `includes` accepts an unchecked value.
 */
const INPUT_TYPES: unknown[] = ['text', 'image', 'localImage'];

type Disposition = 'accepted' | 'queued' | 'edited' | 'delivered' | 'rejected' | 'deleted' | 'recovered';

/**
 * The correlation id goes on the event itself; the other two fields are spread into its payload.
 */
export interface AuditOptions {
  correlationId?: string;
  previousStatus?: 'queued';
  action?: 'send-now';
}

/**
 * Logs one change of a stored follow-up. `disposition` is what just happened and `recordStatus` is
 * what the row now says, and the two can differ: an edit logs 'edited' while the row is still
 * 'queued'. Of the recovery reason only its presence is logged.
 */
export function recordFollowUpAuditEvent(
  followUp: FollowUp,
  disposition: Disposition,
  { correlationId, ...origin }: AuditOptions = {},
): void {
  recordEvent({
    type: `turn.followup.${disposition}`,
    severity: disposition === 'rejected' || disposition === 'recovered' ? 'warning' : 'info',
    conversationId: followUp.conversationId,
    correlationId,
    actorKind: followUp.actor,
    entityKind: 'turn-followup',
    entityId: followUp.id,
    payload: {
      followUpId: followUp.id,
      turnId: followUp.turnId,
      expectedTurnId: followUp.expectedTurnId,
      clientUserMessageId: followUp.clientUserMessageId,
      deliveryMode: followUp.deliveryMode,
      disposition,
      recordStatus: followUp.status,
      ...origin,
      actor: followUp.actor,
      sourceConversationId: followUp.sourceConversationId,
      sourceTaskId: followUp.sourceTaskId,
      targetAgentRunId: followUp.targetAgentRunId,
      position: followUp.position,
      rejectionReason: followUp.rejectionReason,
      hasRecoveryReason: followUp.recoveryReason !== null,
      ...inputShape(followUp.input),
    },
  });
}

/** For a submission that never became a follow-up, and so may have any shape. */
export function recordSubmissionRejected(raw: unknown, mode: DeliveryMode, rejection: TurnControlRejection): void {
  const request = fieldsOf(raw);
  // A value that is not bounded text is left out rather than cut, so an oversized or non-string id
  // never enters the log.
  const id = (key: string) => {
    const value = request[key];
    return isBoundedText(value, MAX_ID_LENGTH) ? value : undefined;
  };
  const input = listOf(request.input);
  // An unknown actor is logged as 'user'. As there is no stored row to point to, the entity is the
  // client's message id, or else the expected turn.
  recordEvent({
    type: 'turn.followup.rejected',
    severity: 'warning',
    conversationId: id('conversationId'),
    actorKind: request.actor === 'model' || request.actor === 'system' ? request.actor : 'user',
    entityKind: 'turn-followup-attempt',
    entityId: id('clientUserMessageId') ?? id('expectedTurnId'),
    payload: {
      clientUserMessageId: id('clientUserMessageId'),
      expectedTurnId: id('expectedTurnId'),
      targetAgentRunId: id('targetAgentRunId'),
      deliveryMode: mode,
      disposition: 'rejected',
      rejectionReason: rejection.reason,
      field: rejection.field,
      ...inputShape(input),
      inputTypesTruncated: input.length > TURN_CONTROL_EVENT_ITEM_CAP,
    },
  });
}

/**
 * Expects the queue in its new order. With 70 items the payload holds the first 64 ids, a count of
 * 70 and idsTruncated true.
 */
export function recordQueueReordered(conversationId: string, queue: FollowUp[]): void {
  recordEvent({
    type: 'turn.followup.reordered',
    conversationId,
    actorKind: 'user',
    entityKind: 'turn-followup-queue',
    entityId: conversationId,
    payload: {
      disposition: 'reordered',
      followUpIds: queue.slice(0, TURN_CONTROL_EVENT_ITEM_CAP).map(({ id }) => id),
      count: queue.length,
      idsTruncated: queue.length > TURN_CONTROL_EVENT_ITEM_CAP,
    },
  });
}

/**
 * The count covers the whole input, but the types cover only known ones among the first 64 items.
 * A text, a record of type 'video' and the number 5 give a count of 3 and the types ['text'].
 */
function inputShape(input: unknown[]): Fields {
  const types = input.slice(0, TURN_CONTROL_EVENT_ITEM_CAP).map((item) => isRecord(item) && item.type);
  return { inputItemCount: input.length, inputTypes: types.filter((type) => INPUT_TYPES.includes(type)) };
}
