// Keeps the names of the tools that a task has unlocked across restarts.

import { errorMessage } from '#services/base';
import { getDb, transaction } from '#services/db';

export function loadToolUnlocks(conversationId: string): string[] {
  const select = 'SELECT tool_name FROM conversation_tool_unlocks WHERE conversation_id = ?';
  return unlessTableIsMissing(() => getDb().prepare<[string], string>(select).pluck().all(conversationId)) ?? [];
}

export function saveToolUnlocks(conversationId: string, names: string[]): void {
  unlessTableIsMissing(() =>
    transaction((db) => {
      const insert = db.prepare(
        'INSERT OR IGNORE INTO conversation_tool_unlocks (conversation_id, tool_name) VALUES (?, ?)',
      );
      for (const name of names) insert.run(conversationId, name);
    }),
  );
}

export function clearToolUnlocks(conversationId: string): void {
  unlessTableIsMissing(() =>
    getDb().prepare('DELETE FROM conversation_tool_unlocks WHERE conversation_id = ?').run(conversationId),
  );
}

/** An old database that is opened read-only is not migrated, and may lack the table. */
function unlessTableIsMissing<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch (error) {
    if (/no such table/i.test(errorMessage(error))) return undefined;
    throw error;
  }
}
