// A user message with images keeps its provider form beside its display text, so that later turns see the images too.

import { parseJson } from '#services/base';
import { type NewMessage, saveMessage } from '#services/conversations';
import { getDb, transaction, withWriteRetry } from '#services/db';
import type { ApiContentPart, ApiMessage } from '#services/providers';

/** Providers refuse requests above some 25 MB, and one refused image would then fail every later turn. */
const MAX_RESENT_BYTES = 15_000_000;

export function saveStructuredUserMessage(message: NewMessage, content?: ApiMessage['content']): void {
  const hasImage = Array.isArray(content) && content.some((part) => part.type === 'image_url');
  const save = () =>
    transaction((db) => {
      saveMessage(message);
      if (!hasImage) return;
      db.prepare('INSERT INTO user_message_content (message_id, content_json) VALUES (?, ?)').run(
        message.id,
        JSON.stringify(content),
      );
    });
  withWriteRetry(save, { label: 'chat.saveStructuredUserMessage' });
}

/** The stored parts by message id: the newest that fit into a request together. */
export function readStructuredUserContent(conversationId: string): Map<string, ApiContentPart[]> {
  const db = getDb();
  const stored = db
    .prepare<[string], { id: string; bytes: number }>(
      `SELECT id, octet_length(content_json) AS bytes
       FROM messages JOIN user_message_content ON message_id = id
       WHERE conversation_id = ? AND compressed_into IS NULL ORDER BY created_at DESC, messages.rowid DESC`,
    )
    .all(conversationId);
  const read = db.prepare<[string], string>('SELECT content_json FROM user_message_content WHERE message_id = ?');

  const partsById = new Map<string, ApiContentPart[]>();
  let room = MAX_RESENT_BYTES;
  for (const { id, bytes } of stored) {
    if (bytes > room) continue;
    room -= bytes;
    const parts = parseJson(read.pluck().get(id));
    if (Array.isArray(parts)) partsById.set(id, parts);
  }
  return partsById;
}
