// A task's transcript as it stood when one of its turns ended, and the copying of it into a fork.

import { randomUUID } from 'node:crypto';
import type { Message } from '#bridge';
import { getMessages, saveMessage } from '#services/conversations';
import { getDb } from '#services/db';

const COPY_IMAGES_SQL = `
  INSERT INTO user_message_content (message_id, content_json)
  SELECT ?, content_json FROM user_message_content WHERE message_id = ?`;

/** A summary is dated before what it folds. One that folds anything later is left out, or it would tell of it. */
export function messagesUntil(conversationId: string, completedAt: number): Message[] {
  const messages = getMessages(conversationId);
  // A queued message can start the next turn in the millisecond in which this one ended.
  const firstLater = messages.findIndex(
    ({ timestamp, role }) => timestamp > completedAt || (timestamp === completedAt && role === 'user'),
  );
  if (firstLater < 0) return messages;

  const summaryOf = new Map(messages.map(({ id, compressedInto }) => [id, compressedInto]));
  const tooLate = new Set(messages.slice(firstLater).map(({ id }) => id));
  // The loop also visits what it adds, and so reaches the summaries of summaries.
  for (const id of tooLate) tooLate.add(summaryOf.get(id) ?? id);
  return messages.filter(({ id }) => !tooLate.has(id));
}

/** A message whose summary is not among them is live again in the copy. */
export function copyMessages(messages: Message[], conversationId: string): void {
  const copyImages = getDb().prepare(COPY_IMAGES_SQL);
  const copyIds = new Map<string | undefined, string>();
  for (const { artifacts, draft, ...message } of messages) {
    const { id } = saveMessage({ ...message, id: randomUUID(), conversationId });
    copyIds.set(message.id, id);
    copyImages.run(id, message.id);
  }
  const fold = getDb().prepare('UPDATE messages SET compressed_into = ? WHERE id = ?');
  for (const { id, compressedInto } of messages) {
    if (copyIds.has(compressedInto)) fold.run(copyIds.get(compressedInto), copyIds.get(id));
  }
}
