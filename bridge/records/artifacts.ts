import type { Fields } from './common';

export type ArtifactType =
  'document' | 'markdown' | 'code' | 'mermaid' | 'chart' | 'table' | 'html' | 'svg' | 'jsx' | 'react' | 'research';

/** Where an artifact came from: the artifact tools, a message's document, a research report, or nowhere stored. */
export type ArtifactSourceKind = 'native' | 'document' | 'research' | 'ephemeral';

/** How an artifact may be rendered. */
export type ArtifactSandboxPolicy = 'text' | 'strict-static' | 'strict-interactive';

export type ArtifactActorKind = 'user' | 'assistant' | 'system' | 'import';

/** Who wrote a revision, an annotation or an edit proposal. */
export interface ArtifactActor {
  actorKind: ArtifactActorKind;
  /** The model's id, or "local-user". */
  actorId?: string;
}

/** Named content that outlives the turn that made it. The content itself stands in its revisions. */
export interface Artifact {
  id: string;
  conversationId?: string;
  sourceMessageId?: string;
  sourceKind: ArtifactSourceKind;
  /** Names a mirror's source within its kind. */
  sourceKey?: string;
  artifactType: ArtifactType;
  title: string;
  sandboxPolicy: ArtifactSandboxPolicy;
  currentRevision: number;
  exportFilename?: string;
  exportMimeType?: string;
  exportMetadata: Fields;
  provenance: Fields;
  createdAt: number;
  updatedAt: number;
}

/** The whole content at one time. Revisions count from 1 without gaps, and never change. */
export interface ArtifactRevision extends ArtifactActor {
  artifactId: string;
  revision: number;
  content: string;
  contentSha256: string;
  sizeBytes: number;
  sourceMessageId?: string;
  metadata: Fields;
  createdAt: number;
}

/** A note on one revision: on a range (UTF-16 code units, end exclusive), or without offsets on all of it. */
export interface ArtifactAnnotationInput {
  artifactId: string;
  revision: number;
  startOffset?: number;
  endOffset?: number;
  body: string;
}

export interface ArtifactAnnotation extends ArtifactAnnotationInput, ArtifactActor {
  id: string;
  status: 'open' | 'resolved';
  createdAt: number;
  updatedAt: number;
}

/** Replaces a range (UTF-16 code units, end exclusive) of one revision. */
export interface ArtifactEditInput {
  artifactId: string;
  baseRevision: number;
  startOffset: number;
  endOffset: number;
  replacement: string;
  rationale?: string;
}

export interface ArtifactEditProposal extends ArtifactEditInput, ArtifactActor {
  id: string;
  /** The whole content after the edit. */
  proposedContent: string;
  /** All but "pending" are final. "conflict": it was accepted after the artifact had moved on. */
  status: 'pending' | 'accepted' | 'rejected' | 'conflict';
  acceptedRevision?: number;
  createdAt: number;
  updatedAt: number;
}

export interface AcceptedArtifactEdit {
  proposal: ArtifactEditProposal;
  revision: ArtifactRevision;
}

/** An artifact at one revision. */
export interface ArtifactReading {
  artifact: Artifact;
  revision: ArtifactRevision;
  /** Those of this revision, oldest first. */
  annotations: ArtifactAnnotation[];
}

export interface ArtifactWithProposals extends ArtifactReading {
  /** Those of all revisions, newest first. */
  proposals: ArtifactEditProposal[];
}

export const VISUALIZATION_TYPES = ['mermaid', 'chart', 'table', 'html', 'svg', 'jsx', 'react'] as const;

export type VisualizationType = (typeof VISUALIZATION_TYPES)[number];

export function isVisualizationType(type: string): type is VisualizationType {
  return VISUALIZATION_TYPES.some((known) => known === type);
}

/** How one call of a visualization tool stands: "loading", and then "ready" or "error". */
export interface VisualizationState {
  /** Null, like `revision`, until the artifact exists. */
  artifactId: string | null;
  callId: string;
  type: VisualizationType;
  title: string;
  revision: number | null;
  fallbackText: string;
  status: 'loading' | 'ready' | 'error';
  error?: string;
  createdAt: number;
}
