import { create } from 'zustand';

/** One line in a task's transcript about something that happened in the background. */
export interface InlineNotice {
  /** The id of the background event. */
  id: string;
  conversationId: string;
  title: string;
  message: string;
  ts: number;
}

/** How many notices a task keeps. */
const RING_SIZE = 50;
const MAX_SEEN_IDS = 1000;

interface InlineNoticesStore {
  seenIds: string[];
  /** By task, in arrival order. */
  byConv: Record<string, InlineNotice[]>;
  /** False for an event that was delivered before. */
  acceptEvent(id: string): boolean;
  push(notice: InlineNotice): void;
  dismiss(conversationId: string, id: string): void;
}

export const useInlineNoticesStore = create<InlineNoticesStore>((set, get) => ({
  seenIds: [],
  byConv: {},

  acceptEvent(id) {
    const { seenIds } = get();
    if (seenIds.includes(id)) return false;
    set({ seenIds: [...seenIds, id].slice(-MAX_SEEN_IDS) });
    return true;
  },

  push(notice) {
    const { byConv } = get();
    const notices = byConv[notice.conversationId] ?? [];
    if (notices.some(({ id }) => id === notice.id)) return;
    set({ byConv: { ...byConv, [notice.conversationId]: [...notices, notice].slice(-RING_SIZE) } });
  },

  dismiss(conversationId, id) {
    const { byConv } = get();
    const notices = byConv[conversationId];
    if (notices) set({ byConv: { ...byConv, [conversationId]: notices.filter((notice) => notice.id !== id) } });
  },
}));
