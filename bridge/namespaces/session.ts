/*
 * Marks, lists and deletes chapters, which can be looked up by conversation or by anchor message.
 */
import { event, request } from '../declare';
import type { Chapter, ChapterInput } from '../records/chapters';
import type { TaskEvent } from '../records/common';

/**
 * The event's channel starts with chat:, not session:, so a search by prefix misses it.
 */
export const session = {
  markChapter: request<[payload: ChapterInput], Chapter>('session:markChapter', 1),
  listChapters: request<[conversationId: string], Chapter[]>('session:listChapters', 1),
  chaptersForAnchor: request<[anchorMessageId: string], Chapter[]>('session:chaptersForAnchor', 1),
  deleteChapter: request<[id: string], boolean>('session:deleteChapter', 1),
  onChapterMarked: event<TaskEvent & { chapter: Chapter }>('chat:chapter-marked'),
};
