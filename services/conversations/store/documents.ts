import type { MessageDocument } from '#bridge';
import { asString } from '#services/base';
import { legacyArtifactId } from '#services/db';
import { getArtifact } from '../artifacts/read';

/**
 * The document as a message stores it. One copied from another task is given the artifact that mirrors
 * the copy: editing it must not change the task it came from.
 */
export function withOwnArtifact(conversationId: string, messageId: string, document: MessageDocument): MessageDocument {
  const owner = document.artifactId && getArtifact(document.artifactId)?.conversationId;
  const mirror = mirrorId(messageId, document);
  if (owner && owner !== conversationId) return { ...document, artifactId: mirror, revision: 1 };
  return { ...document, artifactId: document.artifactId ?? mirror, revision: document.revision ?? 1 };
}

/** The stored document with the revision that its artifact has reached since. */
export function withCurrentRevision(messageId: string, document: MessageDocument): MessageDocument {
  const artifact = getArtifact(asString(document.artifactId) ?? mirrorId(messageId, document));
  return artifact ? { ...document, artifactId: artifact.id, revision: artifact.currentRevision } : document;
}

function mirrorId(messageId: string, document: MessageDocument): string {
  return legacyArtifactId('document', `${messageId}:${document.id}`);
}
