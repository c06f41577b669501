import type { RagCollection } from '#bridge';
import { asString, errorMessage } from '#services/base';
import { getDb } from '#services/db';
import { getEmbeddingsService } from './embeddings/service';
import { createCollection, deleteCollection, listCollections } from './store/collections';

const AUTO_COLLECTION_PREFIX = '__auto:';

/** The task is gone, and no other has the collection or one of its documents attached. */
const ABANDONED_COLLECTIONS = `
  SELECT id FROM rag_collections AS own
  WHERE name GLOB '${AUTO_COLLECTION_PREFIX}*'
    AND substr(name, ${AUTO_COLLECTION_PREFIX.length + 1}) NOT IN (SELECT id FROM conversations)
    AND NOT EXISTS (
      SELECT 1 FROM conversation_rag_attachments AS attached LEFT JOIN rag_documents ON rag_documents.id = document_id
      WHERE own.id IN (attached.collection_id, rag_documents.collection_id))`;

/** The collection that holds what was attached in a conversation, created at first need. */
export function ensureConversationCollection(conversationId: string): RagCollection {
  if (!asString(conversationId)) throw new Error('ensureConversationCollection: conversationId is required');
  const name = AUTO_COLLECTION_PREFIX + conversationId;
  const description = `Auto-indexed attachments for conversation ${conversationId}`;
  return (
    listCollections().find((collection) => collection.name === name) ??
    createCollection({ name, description, embedderId: getEmbeddingsService().getActiveEmbedderId() })
  );
}

/** Follows the deletion of any task, since a fork may have been the last user of another's collection. Never fails. */
export async function deleteAbandonedCollections(): Promise<void> {
  try {
    for (const id of getDb().prepare<[], string>(ABANDONED_COLLECTIONS).pluck().all()) await deleteCollection(id);
  } catch (error) {
    console.warn('[conversation-rag] collections of deleted tasks are left:', errorMessage(error));
  }
}
