export interface RagCollectionInput {
  name: string;
  /** Only a note: ingest and queries use the active embedder. */
  embedderId: string;
  description?: string;
  /** In characters, like the overlap. */
  chunkSize?: number;
  chunkOverlap?: number;
  workspacePath?: string;
  projectId?: string;
}

export interface RagCollection extends RagCollectionInput {
  id: string;
  chunkSize: number;
  chunkOverlap: number;
  createdAt: number;
  updatedAt: number;
}

export type RagSourceKind = 'file' | 'paste' | 'workspace' | 'skill' | 'memory' | 'planning';
export type RagDocumentStatus = 'queued' | 'loading' | 'chunking' | 'embedding' | 'ready' | 'error' | 'stale';

export interface RagDocument {
  id: string;
  collectionId: string;
  sourceKind: RagSourceKind;
  sourcePath?: string;
  displayName: string;
  mime?: string;
  bytes?: number;
  hashSha256: string;
  mtime?: number;
  status: RagDocumentStatus;
  statusDetail?: string;
  chunkCount: number;
  ingestedAt?: number;
  updatedAt: number;
}

/** A run of a document's text (of one page, in a paged document), and where it stands. */
export interface RagPassage {
  text: string;
  /** In UTF-16 code units; the end is exclusive. */
  startOffset: number;
  endOffset: number;
  /** The Markdown headings above it, joined by " > ". */
  headingPath?: string;
  /** Pages and lines count from 1; the last line is included. Only code files have lines. */
  page?: number;
  lineStart?: number;
  lineEnd?: number;
}

export interface RagChunk extends RagPassage {
  id: string;
  documentId: string;
  collectionId: string;
  chunkIndex: number;
  tokenCount?: number;
  createdAt: number;
}

/** Names either a collection or a single document. */
export interface RagAttachment {
  conversationId: string;
  collectionId?: string;
  documentId?: string;
  attachedAt: number;
}
