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
/** A "stale" document has been deleted, and only waits for its chunks to be cleared away. */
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

/** A file to index, or a pasted text. `path` wins over `text`. */
export interface IngestFile {
  name: string;
  path?: string;
  text?: string;
  sourceKind?: RagSourceKind;
}

/** How far the indexing of one file has come. */
export interface IngestProgress {
  jobId: string;
  /** Empty when the file failed before it had a record. */
  documentId: string;
  displayName: string;
  phase: Exclude<RagDocumentStatus, 'queued' | 'stale'>;
  /** From 0 to 1. */
  progress: number;
  chunkCount?: number;
  error?: string;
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
export interface RagAttachmentInput {
  conversationId: string;
  collectionId?: string;
  documentId?: string;
}

/** A file that a task's model reaches by search, because it is too large for a prompt. */
export interface LargeFile {
  conversationId: string;
  filePath?: string;
  displayName: string;
}

export interface RagAttachment extends RagAttachmentInput {
  attachedAt: number;
}

export interface RetrievedChunk extends Omit<RagPassage, 'startOffset' | 'endOffset'> {
  chunkId: string;
  documentId: string;
  collectionId: string;
  displayName: string;
  sourcePath?: string;
  /** `lex` is the BM25 value and `vec` the distance: in both, lower is better. In `fused`, higher is. */
  scores: { lex?: number; vec?: number; fused: number };
  /** Its position, from 1, in each of the two searches that found it. */
  ranks: { lex?: number; vec?: number };
}

export interface RetrievalResult {
  retrievalId: string;
  /** Best first. */
  results: RetrievedChunk[];
  /** How many chunks were found by their words, and how many by meaning. */
  lexHits: number;
  vecHits: number;
  fusedCount: number;
  durationMs: number;
}

/** The file of one research report. */
export interface ResearchArtifactEntry {
  runId: string;
  filename: string;
  path: string;
  question: string;
  createdAt: number;
  sizeBytes: number;
}

export interface ResearchReport {
  entry: ResearchArtifactEntry;
  /** Markdown. */
  content: string;
}

export interface EmbedderCatalogEntry {
  id: string;
  name: string;
  /** The length of its vectors. */
  dimensions: number;
  /** The size of its download. */
  approxBytes: number;
  /** The repository that the model is loaded from. */
  modelRef: string;
  license: string;
  description: string;
}

/** Asks the embeddings worker for a vector for each text. Without texts it only loads the model of that folder. */
export interface EmbeddingRequest {
  id: string;
  folder: string;
  texts: string[];
}

export type EmbeddingAnswer = { id: string; vectors: Float32Array[] } | { id: string; error: string };

export const DEFAULT_EMBEDDER_ID = 'bge-small-en-v1.5';
