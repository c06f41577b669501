/*
 * Turns an unknown request into typed values and throws at the first required field that does not
 * fit, so later code need not check again.
 */
import type { InputItem } from '#bridge';
import { asString, isRecord, listOf } from '#services/base';
import { validateTurnInputItems } from '../ledger/input';

export interface ValidChatSend {
  content: string;
  model: string;
  /** Null asks for a new task. */
  conversationId: string | null;
  activeSkillIds: string[];
  input?: InputItem[];
}

export function validateChatSendRequest(request: unknown): ValidChatSend {
  if (!isRecord(request)) throw new Error('chat:send: request object is required');
  // A missing id counts as "new" and ends up as null below. An explicit null does not get this
  // default and is refused as not being a string.
  const { content, conversationId = 'new' } = request;
  const model = asString(request.model);
  // Blank content passes when input is given, since a message may consist of attachments alone.
  if (typeof content !== 'string' || (!content.trim() && request.input === undefined)) {
    throw new Error('chat:send: content (non-empty string) is required');
  }
  if (!model) throw new Error('chat:send: model id is required');
  if (typeof conversationId !== 'string') throw new Error('chat:send: conversationId must be a string');
  return {
    content,
    model,
    conversationId: ['new', ''].includes(conversationId) ? null : conversationId,
    activeSkillIds: listOf(request.activeSkillIds).flatMap((id) => asString(id) ?? []),
    input: request.input === undefined ? undefined : validateTurnInputItems(request.input),
  };
}
