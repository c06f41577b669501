import { eventRecorder } from '#services/base';
import { deletionCleanUps, forkCollections, runningTurns } from '#services/conversations';
import { recordEvent } from '#services/event-log';
import { ptyKill, ptyListSessions } from '#services/exec';
import { attachText, copyAttachments } from '#services/knowledge';
import { clearToolUnlockState, permissionsService } from '#services/tools';
import { clearCapabilityTrackingForConversation, stopRunningTurn } from '#services/turns';

/** Every upward call between domains is wired here, and nowhere else. */
export function fillSlots(): void {
  eventRecorder.fill(recordEvent);
  forkCollections.fill({ copyAttachments, attachText });
  runningTurns.fill({ stop: stopRunningTurn });
  // A domain that keeps something per task adds the function that drops it.
  deletionCleanUps.fill([
    permissionsService.clearConversationPolicies,
    clearToolUnlockState,
    clearCapabilityTrackingForConversation,
    (conversationId) => ptyListSessions(conversationId).forEach(ptyKill),
  ]);
}
