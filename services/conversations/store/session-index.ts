// Keeps the full-text index in step, inside the transaction of each write, which does not fail because of it.
// The index is either empty or complete: start-up tells by a single row that it has nothing to build.
// Its ids are not indexed, so every delete reads all of it, and no write makes more than one.

import { errorMessage } from '#services/base';
import { type Db, getDb, transaction } from '#services/db';

const INSERT_SQL = 'INSERT INTO sessions_fts (source, conversation_id, message_id, title, body)';
const DELETE_SQL = 'DELETE FROM sessions_fts WHERE conversation_id = ?';

const REBUILD_SQL = `
  DELETE FROM sessions_fts;
  ${INSERT_SQL} SELECT 'conversation', id, NULL, title, '' FROM conversations WHERE title <> '';
  ${INSERT_SQL} SELECT 'message', conversation_id, id, '', content FROM messages
    WHERE role IN ('user', 'assistant') AND trim(content, char(9, 10, 11, 12, 13, 32)) <> '';
`;

export function rebuildSessionIndex(): void {
  transaction((db) => db.exec(REBUILD_SQL));
}

/** An empty title leaves the former one searchable. */
export function ftsUpsertConversation(id: string, title: string, { isFirstTitle }: { isFirstTitle: boolean }): void {
  if (!title) return;
  if (!isFirstTitle) guarded('delete-conv', (db) => db.prepare(`${DELETE_SQL} AND source = 'conversation'`).run(id));
  guarded('upsert-conv', (db) => addRow(db, ['conversation', id, null, title, '']));
}

export function ftsInsertMessage(messageId: string, conversationId: string, body: string): void {
  if (body.trim()) guarded('insert-message', (db) => addRow(db, ['message', conversationId, messageId, '', body]));
}

export function ftsDeleteMessagesForConversation(id: string): void {
  guarded('delete-messages-for-conv', (db) => db.prepare(`${DELETE_SQL} AND source = 'message'`).run(id));
}

export function ftsDeleteAllForConversation(id: string): void {
  guarded('delete-all', (db) => db.prepare(DELETE_SQL).run(id));
}

/** The title or message is stored by now, so building an empty index adds it with all the older ones. */
function addRow(db: Db, row: (string | null)[]): void {
  const isEmpty = !db.prepare('SELECT 1 FROM sessions_fts LIMIT 1').get();
  if (isEmpty) rebuildSessionIndex();
  else db.prepare(`${INSERT_SQL} VALUES (?, ?, ?, ?, ?)`).run(row);
}

function guarded(operation: string, write: (db: Db) => void): void {
  const db = getDb();
  try {
    write(db);
  } catch (error) {
    // A full disk makes SQLite give up the caller's transaction: its next statements would be final one by one.
    if (!db.inTransaction) throw error;
    console.warn(`[conversation-store] FTS ${operation} failed:`, errorMessage(error));
  }
}
