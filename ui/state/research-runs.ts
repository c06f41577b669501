import { create } from 'zustand';
import type { ResearchProgress, ResearchStage } from '#bridge';

const TERMINAL_STAGES: readonly ResearchStage[] = ['done', 'cancelled', 'failed'];

interface ResearchRunRecord {
  snapshot: ResearchProgress;
  /** When the run was seen to end; null while it goes on. */
  terminalAt: number | null;
}

interface ResearchRunsStore {
  /** The latest run of each task. */
  byConversation: Record<string, ResearchRunRecord>;
  ingest(snapshot: ResearchProgress): void;
  clearForConversation(conversationId: string): void;
}

export const useResearchRunsStore = create<ResearchRunsStore>((set, get) => ({
  byConversation: {},

  ingest(snapshot) {
    const { byConversation } = get();
    const stored = byConversation[snapshot.conversationId]?.snapshot;
    // A cancelled run is reported once more, as a failure.
    if (snapshot.stage === 'failed' && stored?.stage === 'cancelled' && stored.runId === snapshot.runId) return;
    const terminalAt = TERMINAL_STAGES.includes(snapshot.stage) ? Date.now() : null;
    set({ byConversation: { ...byConversation, [snapshot.conversationId]: { snapshot, terminalAt } } });
  },

  clearForConversation(conversationId) {
    const { [conversationId]: record, ...byConversation } = get().byConversation;
    if (record) set({ byConversation });
  },
}));
