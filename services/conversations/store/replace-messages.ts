/*
 * Replaces a conversation's transcript with one system message that holds its summary. The check
 * for a running turn, the comparison, the delete and the save share one transaction, so a failure
 * at any step leaves the old messages in place. The same check for a running turn is exported for
 * other code to use.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Message } from '#bridge';
import { getDb, transaction } from '#services/db';
import { getMessages } from './messages';
import { saveMessage } from './save-message';
import { ftsDeleteMessagesForConversation } from './session-index';

/**
 * Stored summaries are recognised by this prefix alone. A change to it would turn the ones already
 * saved into ordinary system messages.
 */
const SUMMARY_HEADING = '## Conversation compacted at ';
const CHANGED = 'Conversation changed while summarizing. Retry compaction after the active turn finishes.';

/** Changes nothing unless the transcript is still `expectedMessages`, the ones that were summarised. */
export function replaceMessagesWithSummary(conversationId: string, expectedMessages: Message[], summary: string): void {
  if (!summary.trim()) throw new Error('Cannot compact to an empty summary');
  transaction(() => {
    assertNoRunningTurn(conversationId);
    // The comparison is deep and minds the order, so a message that was added, edited or removed
    // meanwhile stops the replacement before the delete.
    if (!isDeepStrictEqual(getMessages(conversationId), expectedMessages)) throw new Error(CHANGED);
    clearConversationMessages(conversationId);
    const content = `${SUMMARY_HEADING}${new Date().toISOString()}\n\n${summary}`;
    saveMessage({ id: randomUUID(), conversationId, role: 'system', content });
  });
}

export function isCompactionSummary({ role, content }: Message): boolean {
  return role === 'system' && content.startsWith(SUMMARY_HEADING);
}

/** A turn that waits for a tool saves nothing, yet the result that it saves later needs its call. */
export function assertNoRunningTurn(conversationId: string): void {
  const running = getDb().prepare("SELECT 1 FROM conversation_turns WHERE conversation_id = ? AND status = 'running'");
  if (running.get(conversationId)) throw new Error(CHANGED);
}

function clearConversationMessages(conversationId: string): void {
  getDb().prepare('DELETE FROM messages WHERE conversation_id = ?').run(conversationId);
  ftsDeleteMessagesForConversation(conversationId);
}
