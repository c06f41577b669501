/*
 * Covers document retrieval from collection to query: documents are ingested into a collection,
 * queries run over one or more collections, and attachments tie into conversations. Ingesting
 * works as a job: ingest, reingest and autoAttach return a jobId at once, which cancel accepts,
 * while progress arrives through onProgress.
 */
import { event, request } from '../declare';
import type {
  EmbedderCatalogEntry,
  IngestFile,
  IngestProgress,
  LargeFile,
  RagAttachment,
  RagAttachmentInput,
  RagChunk,
  RagCollection,
  RagCollectionInput,
  RagDocument,
  RetrievalResult,
} from '../records/knowledge';

/**
 * The nested groups follow the middle part of the channel names, as in rag:document:ingest.
 * Listing and ingesting take a collectionId, but reingest and delete need the documentId and
 * cancel the jobId; all are strings, so the compiler does not catch a mix-up. query.run takes one
 * object, so the optional topN leaves its count at 1. Attachments are removed with the same input
 * type that adds them.
 */
export const rag = {
  status: request<[], { vecAvailable: boolean; vecError: string | null }>('rag:status', 0),
  autoAttach: request<[file: LargeFile], { jobId: string; collectionId: string }>('rag:auto-attach', 1),
  collection: {
    list: request<[], RagCollection[]>('rag:collection:list', 0),
    create: request<[input: RagCollectionInput], RagCollection>('rag:collection:create', 1),
    update: request<[id: string, patch: Partial<RagCollectionInput>], RagCollection>('rag:collection:update', 2),
    delete: request<[id: string], boolean>('rag:collection:delete', 1),
  },
  embedder: {
    catalog: request<[], EmbedderCatalogEntry[]>('rag:embedder:catalog', 0),
    active: request<[], { id: string }>('rag:embedder:active', 0),
    setActive: request<[id: string], EmbedderCatalogEntry>('rag:embedder:setActive', 1),
  },
  document: {
    list: request<[collectionId: string], RagDocument[]>('rag:document:list', 1),
    ingest: request<[collectionId: string, files: IngestFile[]], { jobId: string }>('rag:document:ingest', 2),
    reingest: request<[documentId: string], { jobId: string }>('rag:document:reingest', 1),
    delete: request<[documentId: string], boolean>('rag:document:delete', 1),
    cancel: request<[jobId: string], boolean>('rag:document:cancel', 1),
    onProgress: event<IngestProgress>('rag:document:progress'),
  },
  query: {
    run: request<[input: { query: string; collectionIds: string[]; topN?: number }], RetrievalResult>(
      'rag:query:run',
      1,
    ),
  },
  attachments: {
    list: request<[conversationId: string], RagAttachment[]>('rag:attachments:list', 1),
    add: request<[input: RagAttachmentInput], RagAttachment>('rag:attachments:add', 1),
    remove: request<[input: RagAttachmentInput], boolean>('rag:attachments:remove', 1),
  },
  chunk: {
    get: request<[chunkId: string], RagChunk>('rag:chunk:get', 1),
  },
};
