import { create } from 'zustand';
import type { ApprovalRequest } from '#bridge';

const MAX_SETTLED_IDS = 1000;

interface InlineApprovalsStore {
  /** Shown as chips in the transcript, in arrival order. */
  queue: ApprovalRequest[];
  /** The dialog shows the first. */
  modalQueue: ApprovalRequest[];
  /** Calls that were answered or have ended, oldest first. A late request for one of them is ignored. */
  settledIds: string[];
  push(request: ApprovalRequest): void;
  pushModal(request: ApprovalRequest): void;
  dismiss(callId: string): void;
}

/** The tool calls, of all tasks, that wait for the user's consent. */
export const useInlineApprovalsStore = create<InlineApprovalsStore>((set, get) => {
  function isKnown({ callId }: ApprovalRequest): boolean {
    const { queue, modalQueue, settledIds } = get();
    return settledIds.includes(callId) || [...queue, ...modalQueue].some((waiting) => waiting.callId === callId);
  }

  return {
    queue: [],
    modalQueue: [],
    settledIds: [],

    push(request) {
      if (!isKnown(request)) set({ queue: [...get().queue, request] });
    },

    pushModal(request) {
      if (!isKnown(request)) set({ modalQueue: [...get().modalQueue, request] });
    },

    dismiss(callId) {
      const { queue, modalQueue, settledIds } = get();
      set({
        queue: without(queue, callId),
        modalQueue: without(modalQueue, callId),
        settledIds: [...settledIds.filter((id) => id !== callId), callId].slice(-MAX_SETTLED_IDS),
      });
    },
  };
});

/** The list itself when it loses nothing: every finished tool call is dismissed, and must redraw no view. */
function without(requests: ApprovalRequest[], callId: string): ApprovalRequest[] {
  const kept = requests.filter((request) => request.callId !== callId);
  return kept.length === requests.length ? requests : kept;
}
