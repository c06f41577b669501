import { errorMessage, slot } from '#services/base';
import { type Db, transaction } from '#services/db';
import { clearConversationState } from '../plans/state';
import { ftsDeleteAllForConversation } from './session-index';

/** What higher domains drop when a task is gone, in this order. The first failure ends the list. */
export const deletionCleanUps = slot<((conversationId: string) => void)[]>('deletionCleanUps', []);

/** The rows that no foreign key ties to their task. */
const DEPENDENT_ROWS = [
  'loop_backlog WHERE loop_id IN (SELECT id FROM loops WHERE conversation_id = ?)',
  'loop_runs WHERE loop_id IN (SELECT id FROM loops WHERE conversation_id = ?)',
  'loops WHERE conversation_id = ?',
  'loop_wakeups WHERE conversation_id = ?',
  'tool_calls WHERE conversation_id = ?',
  'rag_retrievals WHERE conversation_id = ?',
  'conversation_rag_attachments WHERE conversation_id = ?',
  'conversation_tool_unlocks WHERE conversation_id = ?',
];

/**
 * The one way to delete a task. Its artifacts, its events and its worktree stay.
 * Stop its turn first. That is also what ends a loop's iteration: the loops are gone before the goals are cleared.
 */
export function deleteConversation(id: string): void {
  deleteConversationRows(id);
  forgetConversation(id);
}

/** The half of a deletion that can be part of a larger transaction. */
export function deleteConversationRows(id: string): void {
  transaction((db) => {
    for (const rows of DEPENDENT_ROWS) deleteDependentRows(db, rows, id);
    db.prepare('DELETE FROM conversations WHERE id = ?').run(id);
    ftsDeleteAllForConversation(id);
  });
}

/** The half that no rollback undoes, and that therefore follows the commit. */
export function forgetConversation(id: string): void {
  clearConversationState(id);
  for (const cleanUp of deletionCleanUps.get()) cleanUp(id);
}

function deleteDependentRows(db: Db, rows: string, id: string): void {
  try {
    db.prepare(`DELETE FROM ${rows}`).run(id);
  } catch (error) {
    // A full disk makes SQLite give up the transaction: the next deletes would then be final one by one.
    if (!db.inTransaction) throw error;
    console.warn('[conversation-store] cascade delete skipped:', errorMessage(error));
  }
}
