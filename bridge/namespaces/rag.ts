import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const rag = {
  status: unbuiltRequest<[]>('rag:status', 0),
  autoAttach: unbuiltRequest<[input: Fields]>('rag:auto-attach', 1),
  collection: {
    list: unbuiltRequest<[]>('rag:collection:list', 0),
    create: unbuiltRequest<[input: Fields]>('rag:collection:create', 1),
    update: unbuiltRequest<[id: string, patch: Fields]>('rag:collection:update', 2),
    delete: unbuiltRequest<[id: string]>('rag:collection:delete', 1),
  },
  embedder: {
    catalog: unbuiltRequest<[]>('rag:embedder:catalog', 0),
    active: unbuiltRequest<[]>('rag:embedder:active', 0),
    setActive: unbuiltRequest<[id: string]>('rag:embedder:setActive', 1),
  },
  document: {
    list: unbuiltRequest<[collectionId: string]>('rag:document:list', 1),
    ingest: unbuiltRequest<[collectionId: string, files: Fields[]]>('rag:document:ingest', 2),
    reingest: unbuiltRequest<[documentId: string]>('rag:document:reingest', 1),
    delete: unbuiltRequest<[documentId: string]>('rag:document:delete', 1),
    cancel: unbuiltRequest<[jobId: string]>('rag:document:cancel', 1),
    onProgress: event<Fields>('rag:document:progress'),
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
