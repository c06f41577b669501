import { slot } from '#services/base';
import type { ForkParams } from './request';

/** What a fork needs of the document collections. */
interface ForkCollections {
  /** Answers how many attachments the target gained. */
  copyAttachments(sourceConversationId: string, targetConversationId: string): number;
  /** Answers the id of the new document. */
  attachText(conversationId: string, displayName: string, text: string): string;
}

/** Without them a fork copies no attachment, and a long seed is cut. */
export const forkCollections = slot<ForkCollections>('forkCollections', {
  copyAttachments: () => 0,
  attachText() {
    throw new Error('document collections are not available');
  },
});

/** Stores the seed in the fork's own collection, to be found by its words, and answers the document's id. */
export function attachSeedAsRagDocument(conversationId: string, params: ForkParams, seed: string): string {
  const displayName = params.sourceMessageId
    ? `Seed from message ${params.sourceMessageId}`
    : `Seed from conversation ${params.sourceConversationId}`;
  return forkCollections.get().attachText(conversationId, displayName, seed);
}
