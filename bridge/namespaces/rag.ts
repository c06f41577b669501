import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';
import type {
  EmbedderCatalogEntry,
  IngestFile,
  IngestProgress,
  RagCollection,
  RagCollectionInput,
  RagDocument,
} from '../records/knowledge';

export const rag = {
  status: unbuiltRequest<[], { vecAvailable: boolean; vecError: string | null }>('rag:status', 0),
  autoAttach: unbuiltRequest<[input: Fields], { jobId: string; collectionId: string }>('rag:auto-attach', 1),
  collection: {
    list: unbuiltRequest<[], RagCollection[]>('rag:collection:list', 0),
    create: unbuiltRequest<[input: RagCollectionInput], RagCollection>('rag:collection:create', 1),
    update: unbuiltRequest<[id: string, patch: Partial<RagCollectionInput>], RagCollection>('rag:collection:update', 2),
    delete: unbuiltRequest<[id: string], boolean>('rag:collection:delete', 1),
  },
  embedder: {
    catalog: unbuiltRequest<[], EmbedderCatalogEntry[]>('rag:embedder:catalog', 0),
    active: unbuiltRequest<[], { id: string }>('rag:embedder:active', 0),
    setActive: unbuiltRequest<[id: string], EmbedderCatalogEntry>('rag:embedder:setActive', 1),
  },
  document: {
    list: unbuiltRequest<[collectionId: string], RagDocument[]>('rag:document:list', 1),
    ingest: unbuiltRequest<[collectionId: string, files: IngestFile[]], { jobId: string }>('rag:document:ingest', 2),
    reingest: unbuiltRequest<[documentId: string], { jobId: string }>('rag:document:reingest', 1),
    delete: unbuiltRequest<[documentId: string], boolean>('rag:document:delete', 1),
    cancel: unbuiltRequest<[jobId: string], boolean>('rag:document:cancel', 1),
    onProgress: event<IngestProgress>('rag:document:progress'),
  },
  query: {
    run: unbuiltRequest<[input: Fields]>('rag:query:run', 1),
  },
  attachments: {
    list: unbuiltRequest<[conversationId: string]>('rag:attachments:list', 1),
    add: unbuiltRequest<[input: Fields]>('rag:attachments:add', 1),
    remove: unbuiltRequest<[input: Fields]>('rag:attachments:remove', 1),
  },
  chunk: {
    get: unbuiltRequest<[chunkId: string]>('rag:chunk:get', 1),
  },
};
