import { eventRecorder } from '#services/base';
import { deletionCleanUps, forkCollections } from '#services/conversations';
import { recordEvent } from '#services/event-log';
import { ptyKill, ptyListSessions } from '#services/exec';
import { attachText, copyAttachments } from '#services/knowledge';

/** Every upward call between domains is wired here, and nowhere else. */
export function fillSlots(): void {
  eventRecorder.fill(recordEvent);
  forkCollections.fill({ copyAttachments, attachText });
  // A domain that keeps something per task adds the function that drops it.
  deletionCleanUps.fill([(conversationId) => ptyListSessions(conversationId).forEach(ptyKill)]);
}
