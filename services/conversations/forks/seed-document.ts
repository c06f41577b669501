import type { RagPassage } from '#bridge';
import { sha256Hex, slot } from '#services/base';
import { transaction } from '#services/db';
import type { ForkParams } from './request';

interface Chunking {
  chunkSize: number;
  chunkOverlap: number;
}

const PASTED_TEXT = { sourceKind: 'paste', mime: 'text/plain' } as const;
type PastedText = typeof PASTED_TEXT;

/** What a fork needs of the document collections. */
export interface ForkCollections {
  /** Answers how many attachments the target gained. */
  copyAttachments(sourceConversationId: string, targetConversationId: string): number;
  ensureConversationCollection(conversationId: string): Chunking & { id: string };
  addAttachment(attachment: { conversationId: string; collectionId: string }): void;
  insertDocument(
    document: PastedText & {
      collectionId: string;
      displayName: string;
      bytes: number;
      hashSha256: string;
      status: 'chunking';
    },
  ): { id: string };
  chunk(
    source: PastedText & { text: string; extension: string },
    chunking: Chunking,
  ): (RagPassage & { index: number })[];
  insertChunks(chunks: (RagPassage & { documentId: string; collectionId: string; chunkIndex: number })[]): void;
  updateDocument(
    id: string,
    change: { status: 'ready'; statusDetail: string | null; chunkCount: number; ingestedAt: number },
  ): void;
}

function unavailable(): never {
  throw new Error('document collections are not available');
}

/** Without them a fork copies no attachment, and a long seed is cut. */
export const forkCollections = slot<ForkCollections>('forkCollections', {
  copyAttachments: () => 0,
  ensureConversationCollection: unavailable,
  addAttachment: unavailable,
  insertDocument: unavailable,
  chunk: unavailable,
  insertChunks: unavailable,
  updateDocument: unavailable,
});

/** Stores the seed in the fork's own collection, to be found by its words, and answers the document's id. */
export function attachSeedAsRagDocument(conversationId: string, params: ForkParams, seed: string): string {
  const collections = forkCollections.get();
  const { id: collectionId, chunkSize, chunkOverlap } = collections.ensureConversationCollection(conversationId);
  collections.addAttachment({ conversationId, collectionId });
  // A document that lacks its chunks, or is never marked ready, must not stay behind.
  return transaction(() => {
    const { id: documentId } = collections.insertDocument({
      ...PASTED_TEXT,
      collectionId,
      displayName: params.sourceMessageId
        ? `Seed from message ${params.sourceMessageId}`
        : `Seed from conversation ${params.sourceConversationId}`,
      bytes: Buffer.byteLength(seed),
      hashSha256: sha256Hex(seed),
      status: 'chunking',
    });
    const chunks = collections.chunk({ ...PASTED_TEXT, text: seed, extension: '.txt' }, { chunkSize, chunkOverlap });
    collections.insertChunks(
      chunks.map(({ index, ...passage }) => ({ ...passage, documentId, collectionId, chunkIndex: index })),
    );
    collections.updateDocument(documentId, {
      status: 'ready',
      statusDetail: chunks.length > 0 ? null : 'no extractable content',
      chunkCount: chunks.length,
      ingestedAt: Date.now(),
    });
    return documentId;
  });
}
