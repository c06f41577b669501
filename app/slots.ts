import { abortTaskWork } from '#services/agents';
import { eventRecorder } from '#services/base';
import { deletionCleanUps, forkCollections, goalLoopTransitionHandler, runningTurns } from '#services/conversations';
import { recordEvent } from '#services/event-log';
import { ptyKill, ptyListSessions } from '#services/exec';
import { mcpManager } from '#services/extensions';
import { attachText, copyAttachments, deleteAbandonedCollections } from '#services/knowledge';
import { steerGoalLoop } from '#services/loops';
import { clearToolUnlockState, mcpTools, permissionsService } from '#services/tools';
import { clearCapabilityTrackingForConversation, notifyTaskChange, stopRunningTurn } from '#services/turns';
import { clearGoalLedger, clearWorldModelBudget, clearWorldModelState } from '#services/verification';
import { closeTabsOf } from '#services/web';

/** Every upward call between domains is wired here, and nowhere else. */
export function fillSlots(): void {
  eventRecorder.fill(recordEvent);
  forkCollections.fill({ copyAttachments, attachText });
  goalLoopTransitionHandler.fill(steerGoalLoop);
  mcpTools.fill(mcpManager);
  runningTurns.fill({ stop: stopRunningTurn });
  // A domain that keeps something per task adds the function that drops it.
  deletionCleanUps.fill([
    abortTaskWork,
    permissionsService.clearConversationPolicies,
    clearToolUnlockState,
    clearCapabilityTrackingForConversation,
    clearWorldModelState,
    clearWorldModelBudget,
    clearGoalLedger,
    deleteAbandonedCollections,
    closeTabsOf,
    (conversationId) => ptyListSessions(conversationId).forEach(ptyKill),
    // Whoever waits for the task hears at once that it is gone.
    (conversationId) => notifyTaskChange({ kind: 'metadata', conversationId, entityId: conversationId }),
  ]);
}
