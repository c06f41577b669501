// The two ends of a follow-up that a turn has taken, be it a steer or the head of the queue.

import { randomUUID } from 'node:crypto';
import { chat, type Message } from '#bridge';
import { emitChatEvent, saveMessage } from '#services/conversations';
import { transaction } from '#services/db';
import { transitionFollowUp } from '../ledger/follow-ups';
import type { TurnRuntime } from '../ledger/runtime';
import { recordFollowUpAuditEvent } from './audit';
import type { PreparedTurnInput } from './prepare-input';

/** Stores the follow-up as a user message and marks it delivered, both or neither, and tells the interface. */
export function deliverFollowUp(
  followUpId: string,
  { conversationId, turnId, correlationId }: TurnRuntime,
  { displayContent, inputMetadata }: PreparedTurnInput,
  model: string,
): Message {
  const { message, followUp } = transaction(() => ({
    message: saveMessage({ id: randomUUID(), conversationId, role: 'user', content: displayContent, model }),
    followUp: transitionFollowUp(followUpId, { status: 'delivered', turnId }),
  }));
  recordFollowUpAuditEvent(followUp, 'delivered', { correlationId });
  const { clientUserMessageId, targetAgentRunId } = followUp;
  emitChatEvent(chat.onUserMessage, {
    conversationId,
    turnId,
    followUpId,
    clientUserMessageId,
    targetAgentRunId,
    message,
    inputMetadata,
  });
  return message;
}

/** Leaves the follow-up to the user as a draft. */
export function rejectFollowUp(followUpId: string, rejectionMessage: string, correlationId?: string): void {
  const rejected = transitionFollowUp(followUpId, {
    status: 'rejected',
    rejectionReason: 'invalidInput',
    rejectionMessage,
  });
  recordFollowUpAuditEvent(rejected, 'rejected', { correlationId });
}
