import { deletionCleanUps } from '#services/conversations';
import { dbEventRecorder } from '#services/db';
import { recordEvent } from '#services/event-log';
import { ptyKill, ptyListSessions } from '#services/exec';

/** Every upward call between domains is wired here, and nowhere else. */
export function fillSlots(): void {
  dbEventRecorder.fill(recordEvent);
  // A domain that keeps something per task adds the function that drops it.
  deletionCleanUps.fill([(conversationId) => ptyListSessions(conversationId).forEach(ptyKill)]);
}
