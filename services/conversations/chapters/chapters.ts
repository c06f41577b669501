/*
 * Stores chapters, which tie a title and an optional summary to an anchor message in a
 * conversation, and reads or deletes them. Marking a chapter builds on plain creation and adds an
 * interface event and an event log entry. Both lists share one query that returns the oldest
 * first.
 */
import { randomUUID } from 'node:crypto';
import { type Chapter, type ChapterInput, session } from '#bridge';
import { getDb } from '#services/db';
import { recordEvent } from '#services/event-log';
import { emitChatEvent } from '../store/chat-events';

/** Creates the chapter, and tells the interface and the event log. */
export function markChapter(
  input: ChapterInput,
  origin: { actorKind: 'user' | 'model'; correlationId?: string },
): Chapter {
  // The insert comes first: if it throws, for example on an unknown conversation, nothing is
  // announced or logged.
  const chapter = createChapter(input);
  const { id, conversationId, title, summary, anchorMessageId } = chapter;
  emitChatEvent(session.onChapterMarked, { conversationId, chapter });
  recordEvent({
    type: 'chat.chapter.marked',
    ...origin,
    conversationId,
    entityKind: 'chapter',
    entityId: id,
    payload: { title, summary, anchorMessageId },
  });
  return chapter;
}

/**
 * Stores the chapter silently. A summary left out becomes null, so the returned object equals the
 * row read back later.
 */
export function createChapter({ conversationId, title, summary = null, anchorMessageId }: ChapterInput): Chapter {
  const chapter = { id: randomUUID(), conversationId, title, summary, anchorMessageId, createdAt: Date.now() };
  getDb()
    .prepare(
      `INSERT INTO chapters (id, conversation_id, title, summary, anchor_message_id, created_at)
       VALUES (@id, @conversationId, @title, @summary, @anchorMessageId, @createdAt)`,
    )
    .run(chapter);
  return chapter;
}

export function listChapters(conversationId: string): Chapter[] {
  return oldestFirst('conversation_id', conversationId);
}

export function listChaptersByAnchor(anchorMessageId: string): Chapter[] {
  return oldestFirst('anchor_message_id', anchorMessageId);
}

export function deleteChapter(id: string): boolean {
  return getDb().prepare('DELETE FROM chapters WHERE id = ?').run(id).changes > 0;
}

/**
 * A column name cannot be a bound parameter, so it is put into the SQL, and its type admits just
 * two literals; the value is bound. The rowid settles the order of chapters created in the same
 * millisecond. The prompt block takes its chapters from the end of this order.
 */
function oldestFirst(column: 'conversation_id' | 'anchor_message_id', value: string): Chapter[] {
  return getDb()
    .prepare<[string], Chapter>(
      `SELECT id, conversation_id AS conversationId, title, summary, anchor_message_id AS anchorMessageId,
         created_at AS createdAt
       FROM chapters WHERE ${column} = ? ORDER BY created_at, rowid`,
    )
    .all(value);
}
