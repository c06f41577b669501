/*
 * Keeps track of which collections and documents are attached to a conversation. Each operation
 * hands withFallback two callbacks, one that runs SQL on the table and one that works on a list in
 * memory, so a change to a rule has to be made in both. An attachment made here names either a
 * collection or a document; the other is NULL in the table and a missing key in memory.
 * Conversation, collection and document together identify an attachment, and its time is only
 * data.
 */
import type { RagAttachment, RagAttachmentInput } from '#bridge';
import { removeWhere, withFallback } from './fallback';
import { queryRecords } from './rows';

const TABLE = 'conversation_rag_attachments';
const INSERT = `INSERT INTO ${TABLE} (conversation_id, collection_id, document_id, attached_at)`;
/**
 * SQLite holds NULLs in a unique index to be distinct, and one of the two ids is NULL in each
 * attachment. COALESCE makes them comparable, so a repeat is noticed. The expressions must match
 * those of the table's unique index, or the statement does not compile.
 */
const ON_CONFLICT = `ON CONFLICT (conversation_id, COALESCE(collection_id, ''), COALESCE(document_id, ''))`;

/** Attaching the same thing again only renews its time. */
export function addAttachment({ conversationId, collectionId, documentId }: RagAttachmentInput): RagAttachment {
  if (!conversationId) throw new Error('addAttachment: conversationId is required');
  // Together with the next check this leaves exactly one id. An empty string counts as missing.
  if (!collectionId && !documentId) throw new Error('addAttachment: collectionId or documentId is required');
  if (collectionId && documentId) throw new Error('addAttachment: exactly one of collectionId / documentId');
  const attachedAt = Date.now();
  // The unused id is left out altogether, since isSameAs compares with === and null would not
  // equal a missing key.
  const attachment = { conversationId, ...(collectionId ? { collectionId } : { documentId }), attachedAt };
  const sql = `${INSERT} VALUES (?, ?, ?, ?) ${ON_CONFLICT} DO UPDATE SET attached_at = excluded.attached_at`;
  withFallback(
    (db) => void db.prepare(sql).run(conversationId, collectionId || null, documentId || null, attachedAt),
    ({ attachments }) => {
      // Removing the earlier entry first renews its time without leaving a duplicate.
      removeWhere(attachments, isSameAs(attachment));
      // A copy is stored, because moveAttachments changes entries in place and would otherwise
      // alter the object the caller got.
      attachments.push({ ...attachment });
    },
  );
  return attachment;
}

export function removeAttachment(input: RagAttachmentInput): boolean {
  const { conversationId, collectionId, documentId } = input;
  // IS also matches NULL, where = would match no row: removing a collection has to find
  // document_id NULL.
  const sql = `DELETE FROM ${TABLE} WHERE conversation_id = ? AND collection_id IS ? AND document_id IS ?`;
  return withFallback(
    (db) => db.prepare(sql).run(conversationId, collectionId || null, documentId || null).changes > 0,
    ({ attachments }) => removeWhere(attachments, isSameAs(input)) > 0,
  );
}

export function listAttachments(conversationId: string): RagAttachment[] {
  // Newest first, in both branches. The filter makes a new array, so sorting does not reorder the
  // stored list.
  const sql = `SELECT conversation_id AS conversationId, collection_id AS collectionId, document_id AS documentId,
    attached_at AS attachedAt FROM ${TABLE} WHERE conversation_id = @conversationId ORDER BY attached_at DESC`;
  return withFallback(
    () => queryRecords(sql, { conversationId }),
    ({ attachments }) =>
      attachments.filter((held) => held.conversationId === conversationId).sort((a, b) => b.attachedAt - a.attachedAt),
  );
}

/** Answers how many attachments the target gained; those it had keep their time. */
export function copyAttachments(sourceConversationId: string, targetConversationId: string): number {
  if (!sourceConversationId || !targetConversationId) {
    throw new Error('copyAttachments: sourceConversationId and targetConversationId are required');
  }
  const attachedAt = Date.now();
  // The placeholders are, in order, the target, the time and the source. Rows skipped by DO
  // NOTHING are not counted as changes: with three attachments in the source and one of them
  // already in the target, the answer is 2. The WHERE also keeps SQLite from reading ON as part of
  // a join.
  const sql = `${INSERT} SELECT ?, collection_id, document_id, ? FROM ${TABLE} WHERE conversation_id = ?
    ${ON_CONFLICT} DO NOTHING`;
  return withFallback(
    (db) => db.prepare(sql).run(targetConversationId, attachedAt, sourceConversationId).changes,
    ({ attachments }) => {
      // Copying a conversation onto itself adds nothing, as each copy then matches an entry
      // already held.
      const copies = listAttachments(sourceConversationId)
        .map((held) => ({ ...held, conversationId: targetConversationId, attachedAt }))
        .filter((copy) => !attachments.some(isSameAs(copy)));
      attachments.push(...copies);
      return copies.length;
    },
  );
}

/** Every task that has the one document attached has the other afterwards. */
export function moveAttachments(fromDocumentId: string, toDocumentId: string): void {
  // A conversation with both documents attached would break the unique index on update. OR REPLACE
  // deletes the row that is in the way, and the moved row stays with its own time.
  const sql = `UPDATE OR REPLACE ${TABLE} SET document_id = ? WHERE document_id = ?`;
  withFallback(
    (db) => void db.prepare(sql).run(toDocumentId, fromDocumentId),
    ({ attachments }) => {
      for (const held of attachments) if (held.documentId === fromDocumentId) held.documentId = toDocumentId;
    },
  );
}

/**
 * Makes a predicate for the array methods. The time is left out of the comparison, so an entry
 * matches whenever it was attached.
 */
function isSameAs(wanted: RagAttachmentInput) {
  return (held: RagAttachment) =>
    held.conversationId === wanted.conversationId &&
    held.collectionId === wanted.collectionId &&
    held.documentId === wanted.documentId;
}
