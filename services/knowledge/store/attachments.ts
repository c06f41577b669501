import type { RagAttachment } from '#bridge';
import { getDb } from '#services/db';

const INSERT = 'INSERT INTO conversation_rag_attachments (conversation_id, collection_id, document_id, attached_at)';
const ON_CONFLICT = `ON CONFLICT (conversation_id, COALESCE(collection_id, ''), COALESCE(document_id, ''))`;

/** Attaching the same thing again only renews its time. */
export function addAttachment(input: Omit<RagAttachment, 'attachedAt'>): RagAttachment {
  const { conversationId, collectionId, documentId } = input;
  if (!conversationId) throw new Error('addAttachment: conversationId is required');
  if (!collectionId && !documentId) throw new Error('addAttachment: collectionId or documentId is required');
  if (collectionId && documentId) throw new Error('addAttachment: exactly one of collectionId / documentId');
  const attachedAt = Date.now();
  getDb()
    .prepare(`${INSERT} VALUES (?, ?, ?, ?) ${ON_CONFLICT} DO UPDATE SET attached_at = excluded.attached_at`)
    .run(conversationId, collectionId || null, documentId || null, attachedAt);
  return { conversationId, ...(collectionId ? { collectionId } : { documentId }), attachedAt };
}

/** Answers how many attachments the target gained; those it had keep their time. */
export function copyAttachments(sourceConversationId: string, targetConversationId: string): number {
  if (!sourceConversationId || !targetConversationId) {
    throw new Error('copyAttachments: sourceConversationId and targetConversationId are required');
  }
  return getDb()
    .prepare(
      `${INSERT} SELECT ?, collection_id, document_id, ? FROM conversation_rag_attachments WHERE conversation_id = ?
       ${ON_CONFLICT} DO NOTHING`,
    )
    .run(targetConversationId, Date.now(), sourceConversationId).changes;
}
