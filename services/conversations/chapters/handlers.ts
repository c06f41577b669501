/*
 * Connects the chapter calls of the session bridge to the store, refusing missing arguments before
 * the database is touched and recording the user as the one who marks.
 */
import { session } from '#bridge';
import { asString, handle } from '#services/base';
import { deleteChapter, listChapters, listChaptersByAnchor, markChapter } from './chapters';

export function registerChaptersHandlers(): void {
  handle(session.markChapter, (payload) => {
    for (const field of ['conversationId', 'title', 'anchorMessageId'] as const) required(payload?.[field], field);
    return markChapter(payload, { actorKind: 'user' });
  });
  handle(session.listChapters, (id) => listChapters(required(id, 'conversationId')));
  handle(session.chaptersForAnchor, (id) => listChaptersByAnchor(required(id, 'anchorMessageId')));
  handle(session.deleteChapter, (id) => deleteChapter(required(id, 'id')));
}

/**
 * Returns the text as it came, so " Setup " keeps its spaces.
 */
function required(text: string, name: string): string {
  if (!asString(text)) throw new Error(`${name} required`);
  return text;
}
