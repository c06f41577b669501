import type { PushedEvent } from '#bridge';
import { errorMessage, push } from '#services/base';

/** Tells the main window of a turn's progress. A turn never fails because nobody could be told. */
export function emitChatEvent<Payload>(event: PushedEvent<Payload>, payload: NoInfer<Payload>): void {
  try {
    push(event, payload);
  } catch (error) {
    console.warn(`[conversation-store] ${event.channel} was not sent:`, errorMessage(error));
  }
}
