// Short ways to fill and inspect tasks in a test.

import { randomUUID } from 'node:crypto';
import type { Message, MessageDocument } from '#bridge';
import { createConversation, type NewMessage, saveMessage, updateConversationTitle } from '#services/conversations';
import { getDb } from '#services/db';

export function newTask(title?: string): string {
  const { id } = createConversation('scripted');
  if (title) updateConversationTitle(id, title);
  return id;
}

/** Saves a message of the user, unless `fields` say otherwise. */
export function say(conversationId: string, content: string, fields?: Partial<NewMessage>): Message {
  return saveMessage({ id: randomUUID(), conversationId, role: 'user', content, ...fields });
}

export function newDocument(content = '# Notes'): MessageDocument {
  const sizeBytes = Buffer.byteLength(content);
  return { id: randomUUID(), name: 'notes.md', mimeType: 'text/markdown', content, sizeBytes, createdAt: 1 };
}

/** `rows` is a table, with or without a WHERE clause. */
export function countRows(rows: string): number {
  return getDb().prepare(`SELECT count(*) FROM ${rows}`).pluck().get() as number;
}
