import { chat, type Fields, type Message } from '#bridge';
import { emitChatEvent } from '#services/conversations';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { turnRuntimeRegistry } from '../ledger/registry';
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

/** Phases and errors name no turn. Those of a stopped turn would be taken for those of the turn that has replaced it. */
export function isReplaced(runtime: TurnRuntime): boolean {
  return runtime.status !== 'running' && turnRuntimeRegistry.lookupActive(runtime.conversationId) !== null;
}

export function recordChatError(
  ids: { conversationId: string; correlationId: string },
  error: string,
  details: Fields,
) {
  const { conversationId, correlationId } = ids;
  recordEvent({
    type: 'chat.error',
    actorKind: 'system',
    severity: 'error',
    conversationId,
    correlationId,
    payload: { errorPreview: boundedJsonPreview(error), ...details },
  });
}
