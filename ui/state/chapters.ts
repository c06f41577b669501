/*
 * Keeps the chapters of one task, replaced as a whole by a load and added to as new ones are
 * marked.
 */
import { create } from 'zustand';
import type { Chapter } from '#bridge';
import { request } from './request';

interface ChaptersStore {
  /** The task that the chapters belong to. */
  conversationId: string | null;
  /** Oldest first. */
  chapters: Chapter[];
  /** A failure leaves the list empty, and is not reported. */
  loadForConversation(conversationId: string): Promise<void>;
  applyMarked(event: { conversationId: string; chapter: Chapter }): void;
}

export const useChaptersStore = create<ChaptersStore>((set, get) => ({
  conversationId: null,
  chapters: [],

  async loadForConversation(conversationId) {
    set({ conversationId, chapters: [] });
    const answer = await request(window.api.session.listChapters(conversationId));
    // The id was set before the request, so an answer for a task that has since been left no
    // longer matches and is dropped.
    if (answer.success && get().conversationId === conversationId) set({ chapters: answer.data });
  },

  applyMarked({ conversationId, chapter }) {
    if ((get().conversationId ?? conversationId) !== conversationId) return;
    // Sorting the fresh copy leaves the array that views hold untouched.
    set({ chapters: [...get().chapters, chapter].sort((a, b) => a.createdAt - b.createdAt) });
  },
}));
