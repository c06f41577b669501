import type { MessageDocument } from '#bridge';
import { perRun } from '#platform';

/** The documents that a running turn has made and no saved message carries yet, by the turn's correlation id. */
const pendingDocuments = perRun(() => new Map<string, MessageDocument[]>());

export function pushPendingDocument(correlationId: string | undefined, document: MessageDocument): void {
  if (correlationId)
    pendingDocuments().set(correlationId, [...(pendingDocuments().get(correlationId) ?? []), document]);
}

export function drainPendingDocuments(correlationId: string | undefined): MessageDocument[] | undefined {
  if (!correlationId) return undefined;
  const documents = pendingDocuments().get(correlationId);
  pendingDocuments().delete(correlationId);
  return documents;
}
