// Context compression writes to `messages` without this store, so nothing here may cache them.

import type { Message, MessagePage } from '#bridge';
import { isRecord, parseJson } from '#services/base';
import { getDb, prepared } from '#services/db';
import { withCurrentRevision } from './documents';

const SELECT_SQL = `
  SELECT id, conversation_id AS conversationId, role, content, content_raw AS contentRaw, created_at AS timestamp,
    model, tool_call_id AS toolCallId, tool_calls AS toolCalls, reasoning, documents, artifacts, stage,
    proof_status AS proofStatus, compressed_into AS compressedInto
  FROM messages WHERE conversation_id = ?`;

const LIST_FIELDS = ['toolCalls', 'documents', 'artifacts'];

type MessageRow = Record<string, string | number | null>;

/** The whole transcript, compressed messages included. */
export function getMessages(conversationId: string): Message[] {
  return getDb()
    .prepare<[string], MessageRow>(`${SELECT_SQL} ORDER BY created_at, rowid`)
    .all(conversationId)
    .map(rowToMessage);
}

/** A part of the transcript. Nothing stands before a message that is gone. */
export function getMessagePage(conversationId: string, { limit, before }: MessagePage): Message[] {
  const older = before ? 'AND (created_at, rowid) < (SELECT created_at, rowid FROM messages WHERE id = ?)' : '';
  return getDb()
    .prepare<unknown[], MessageRow>(`${SELECT_SQL} ${older} ORDER BY created_at DESC, rowid DESC LIMIT ?`)
    .all(conversationId, ...(before ? [before] : []), limit)
    .map(rowToMessage)
    .reverse();
}

/**
 * The history as the model is to see it: the messages that no summary stands for, without their attachments. Each is
 * handed to `shorten` as it is read, so that many long texts are never in memory together. Meanwhile the database takes
 * no writes.
 */
export function getEffectiveMessages(conversationId: string, shorten = (message: Message) => message): Message[] {
  const rows = getDb()
    .prepare<[string], MessageRow>(`${SELECT_SQL} AND compressed_into IS NULL ORDER BY created_at, rowid`)
    .iterate(conversationId);
  return Array.from(rows, ({ documents, artifacts, ...row }) => shorten(rowToMessage(row)));
}

export function findMessage(conversationId: string, messageId: string): Message | null {
  const row = prepared<string[], MessageRow>(getDb(), `${SELECT_SQL} AND id = ?`).get(conversationId, messageId);
  return row ? rowToMessage(row) : null;
}

/** A null column, and a list that cannot be read, leave their field absent. */
function rowToMessage(row: MessageRow): Message {
  const fields = Object.entries(row)
    .map(([field, value]) => [field, LIST_FIELDS.includes(field) ? parseList(value as string | null) : value])
    .filter(([, value]) => value !== null);
  const message: Message = Object.fromEntries(fields);
  message.documents &&= message.documents.map((document) => withCurrentRevision(message.id, document));
  return message;
}

/** Old rows may hold anything, and one bad element must not make its whole task unreadable. */
function parseList(json: string | null): unknown[] | null {
  const list = parseJson(json);
  return Array.isArray(list) ? list.filter(isRecord) : null;
}
