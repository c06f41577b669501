// How one task reaches another. It takes the same way as the user's own steers, queued messages and Stop.

import { randomUUID } from 'node:crypto';
import {
  type ActiveSession,
  type DeliveryMode,
  type FollowUpStatus,
  type InterruptResult,
  MAX_INPUT_ITEM_CHARS,
  type SessionMessage,
  type SessionMessageRequest,
} from '#bridge';
import { asString, clampInteger, requiredText } from '#services/base';
import { getConversation, listConversations } from '#services/conversations';
import { MAX_ID_LENGTH } from '../ledger/refusal';
import { interruptTurn } from './interrupt';
import { submitFollowUp } from './submit';

const DEFAULT_SESSION_LIMIT = 50;
const MAX_SESSION_LIMIT = 200;

export interface TaskMessage {
  body: string;
  mode: DeliveryMode;
  expectedTurnId?: string;
  targetAgentRunId?: string;
  /** A message that is sent again with the same key is delivered once. */
  clientUserMessageId?: string;
}

interface DeliveryReceipt {
  id: string;
  targetConversationId: string;
  mode: DeliveryMode;
  status: FollowUpStatus;
  duplicate: boolean;
  createdAt: number;
}

/** A queued message starts no turn: it waits until one of the target's turns completes. */
export function sendToTask(targetId: string, message: TaskMessage, sourceId?: string): DeliveryReceipt {
  const { mode } = message;
  const targetConversationId = boundedText(targetId, 'targetConversationId', MAX_ID_LENGTH);
  const text = boundedText(message.body, 'body', MAX_INPUT_ITEM_CHARS);
  // Models like to fill optional arguments with empty texts.
  const { followUp, duplicate } = submitFollowUp(mode, {
    conversationId: targetConversationId,
    deliveryMode: mode,
    input: [{ type: 'text', text }],
    expectedTurnId: asString(message.expectedTurnId),
    clientUserMessageId: asString(message.clientUserMessageId) ?? randomUUID(),
    actor: 'model',
    sourceConversationId: asString(sourceId),
    sourceTaskId: asString(sourceId),
    targetAgentRunId: asString(message.targetAgentRunId),
  });
  const { id, status, createdAt } = followUp;
  return { id, targetConversationId, mode, status, duplicate, createdAt };
}

export function interruptTask(targetId: string, expectedTurnId: string): InterruptResult {
  return interruptTurn({
    conversationId: boundedText(targetId, 'targetConversationId', MAX_ID_LENGTH),
    expectedTurnId: boundedText(expectedTurnId, 'expectedTurnId', MAX_ID_LENGTH),
  });
}

export function sendSessionMessage(request: SessionMessageRequest): SessionMessage {
  if (!asString(request?.targetSessionId)) throw new Error('targetSessionId required');
  const { targetSessionId, body, fromSessionId } = request;
  if (!getConversation(targetSessionId)) throw new Error('target session not found');
  if (!asString(body)) throw new Error('body required');
  const { id, createdAt } = sendToTask(targetSessionId, { body, mode: 'queue' }, fromSessionId);
  return { id, fromSessionId: fromSessionId ?? null, targetSessionId, body, createdAt };
}

/** The tasks that are not archived, the most recently changed first. */
export function listActiveSessions(limit?: number): ActiveSession[] {
  return listConversations()
    .filter(({ archived }) => !archived)
    .slice(0, clampInteger(limit, DEFAULT_SESSION_LIMIT, 1, MAX_SESSION_LIMIT))
    .map(({ id, title, model, updatedAt }) => ({ id, title, model, updatedAt }));
}

function boundedText(value: unknown, field: string, maxLength: number): string {
  const text = requiredText(value, field);
  if (text.length > maxLength) throw new Error(`${field} exceeds ${maxLength} characters`);
  return text;
}
