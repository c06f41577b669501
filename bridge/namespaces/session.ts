import { event, request } from '../declare';
import type { Fields, TaskEvent } from '../records/common';

export const session = {
  markChapter: request<[payload: Fields]>('session:markChapter', 1),
  listChapters: request<[conversationId: string]>('session:listChapters', 1),
  chaptersForAnchor: request<[anchorMessageId: string]>('session:chaptersForAnchor', 1),
  deleteChapter: request<[id: string]>('session:deleteChapter', 1),
  onChapterMarked: event<TaskEvent & Fields>('chat:chapter-marked'),
};
