import { deletionCleanUps, forkCollections } from '#services/conversations';
import { dbEventRecorder } from '#services/db';
import { recordEvent } from '#services/event-log';
import { ptyKill, ptyListSessions } from '#services/exec';
import * as knowledge from '#services/knowledge';

/** Every upward call between domains is wired here, and nowhere else. */
export function fillSlots(): void {
  dbEventRecorder.fill(recordEvent);
  forkCollections.fill(knowledge);
  // A domain that keeps something per task adds the function that drops it.
  deletionCleanUps.fill([(conversationId) => ptyListSessions(conversationId).forEach(ptyKill)]);
}
