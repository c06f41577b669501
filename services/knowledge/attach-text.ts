import { sha256Hex } from '#services/base';
import { transaction } from '#services/db';
import { chunk } from './chunker/chunk';
import { ensureConversationCollection } from './conversation-collection';
import { backfillVectors } from './embeddings/backfill';
import { addAttachment } from './store/attachments';
import { insertChunks } from './store/chunks';
import { insertDocument, updateDocument } from './store/documents';

const PASTED_TEXT = { sourceKind: 'paste', mime: 'text/plain' } as const;

/** Stores a text in the task's own collection, and answers the document's id. Its vectors follow later. */
export function attachText(conversationId: string, displayName: string, text: string): string {
  const { id: collectionId, chunkSize, chunkOverlap } = ensureConversationCollection(conversationId);
  addAttachment({ conversationId, collectionId });
  // A document that lacks its chunks, or is never marked ready, must not stay behind.
  return transaction(() => {
    const { id: documentId } = insertDocument({
      ...PASTED_TEXT,
      collectionId,
      displayName,
      bytes: Buffer.byteLength(text),
      hashSha256: sha256Hex(text),
      status: 'chunking',
    });
    const chunks = chunk({ ...PASTED_TEXT, text, extension: '.txt' }, { chunkSize, chunkOverlap });
    insertChunks(chunks.map((passage, chunkIndex) => ({ ...passage, documentId, collectionId, chunkIndex })));
    backfillVectors();
    updateDocument(documentId, {
      status: 'ready',
      statusDetail: chunks.length > 0 ? null : 'no extractable content',
      chunkCount: chunks.length,
      ingestedAt: Date.now(),
    });
    return documentId;
  });
}
