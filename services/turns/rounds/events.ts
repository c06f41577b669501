import { chat, type Message } from '#bridge';
import { emitChatEvent } from '#services/conversations';
import type { TurnRuntime } from '../ledger/runtime';
import { emitPhase } from '../pipeline/phase';

export function emitDone(message: Message): void {
  emitChatEvent(chat.onDone, { conversationId: message.conversationId, message });
}

/** The message is saved and the turn goes on. */
export function emitRoundComplete({ conversationId, turnId }: TurnRuntime, message: Message): void {
  emitChatEvent(chat.onRoundComplete, { conversationId, turnId, message });
}

export function emitError(conversationId: string, error: string): void {
  emitPhase(conversationId, 'error');
  emitChatEvent(chat.onError, { conversationId, error });
}
