// Content that lives elsewhere is given an artifact too, so that it can be revised and annotated.
// A source is mirrored once: a second call answers the first artifact, whatever the source holds by then.

import type { Artifact, MessageDocument } from '#bridge';
import { sha256Hex } from '#services/base';
import { inferArtifactType, legacyArtifactId } from '#services/db';
import { findArtifactBySource } from './read';
import { assertArtifactType, createArtifact, type NewArtifact } from './store';

/**
 * The values are kept as `source` in the provenance and as `importedFrom` on the revision. The
 * keys serve as the source kind, by which an artifact is found again, so renaming one would mirror
 * known sources a second time.
 */
const ORIGINS = {
  document: 'messages.documents',
  research: 'research-file',
  ephemeral: 'artifact-sandbox.currentSource',
};

interface CarriedDocument {
  conversationId: string;
  messageId: string;
  document: MessageDocument;
}

interface ResearchReport {
  filename: string;
  question?: string;
  content: string;
  createdAt?: number;
  sizeBytes?: number;
}

export function mirrorMessageDocumentArtifact({ conversationId, messageId, document }: CarriedDocument): Artifact {
  // Joining both ids keeps equal document ids in different messages apart: message `m1` and
  // document `d1` give `m1:d1`.
  return mirror('document', `${messageId}:${document.id}`, {
    conversationId,
    sourceMessageId: messageId,
    artifactType: inferArtifactType(document.mimeType, document.name),
    title: document.name,
    content: document.content,
    actorKind: 'assistant',
    exportFilename: document.name,
    exportMimeType: document.mimeType,
    exportMetadata: { legacyDocumentId: document.id, sizeBytes: document.sizeBytes },
    provenance: { legacyDocumentId: document.id },
    createdAt: document.createdAt,
  });
}

export function mirrorLegacyResearchArtifact(report: ResearchReport): Artifact {
  // A size left out is measured in UTF-8 bytes, so 'é' counts as 2 although its string length is
  // 1.
  const { filename, question, content, createdAt, sizeBytes = Buffer.byteLength(content) } = report;
  // The filename alone is the key; question and content do not tell reports apart. The title uses
  // `||` so that a blank question, trimmed to an empty string, also falls back to the filename.
  return mirror('research', filename, {
    artifactType: 'research',
    title: question?.trim() || filename,
    content,
    actorKind: 'import',
    exportFilename: filename,
    exportMimeType: 'text/markdown',
    exportMetadata: { sizeBytes },
    provenance: { filename },
    createdAt,
  });
}

/** For a source that the interface asked to render. */
export function mirrorEphemeralArtifact(type: string, content: string): Artifact {
  // Must precede the mirroring, since the plain string becomes part of the key and the artifact's
  // type.
  assertArtifactType(type);
  // Such content brings no id, so its hash serves as one: the same text under the same type finds
  // the same artifact, and changed text gets another.
  return mirror('ephemeral', `${type}:${sha256Hex(content)}`, {
    artifactType: type,
    title: `Untitled ${type} artifact`,
    content,
    actorKind: 'import',
    exportMetadata: { migratedFrom: ORIGINS.ephemeral },
  });
}

/**
 * Creates an artifact only when the lookup finds none, with an id derived from the same kind and
 * key. The fields after `...input` win over the caller's, but within `provenance` the caller's
 * entries are spread last and win over the default source.
 */
function mirror(sourceKind: keyof typeof ORIGINS, sourceKey: string, input: NewArtifact): Artifact {
  return (
    findArtifactBySource(sourceKind, sourceKey) ??
    createArtifact({
      ...input,
      id: legacyArtifactId(sourceKind, sourceKey),
      sourceKind,
      sourceKey,
      provenance: { source: ORIGINS[sourceKind], ...input.provenance },
      revisionMetadata: { importedFrom: ORIGINS[sourceKind] },
    })
  );
}
