import { DEFAULT_EMBEDDER_ID, type RagCollection } from '#bridge';
import { asString } from '#services/base';
import { createCollection, findCollectionByName } from './store/collections';

const AUTO_COLLECTION_PREFIX = '__auto:';

function autoCollectionNameFor(conversationId: string): string {
  return AUTO_COLLECTION_PREFIX + conversationId;
}

/** The collection that holds what was attached in a conversation, created at first need. */
export function ensureConversationCollection(conversationId: string): RagCollection {
  if (!asString(conversationId)) throw new Error('ensureConversationCollection: conversationId is required');
  const name = autoCollectionNameFor(conversationId);
  const description = `Auto-indexed attachments for conversation ${conversationId}`;
  return findCollectionByName(name) ?? createCollection({ name, description, embedderId: DEFAULT_EMBEDDER_ID });
}
