import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const rag = {
  status: request<[]>('rag:status', 0),
  autoAttach: request<[input: Fields]>('rag:auto-attach', 1),
  collection: {
    list: request<[]>('rag:collection:list', 0),
    create: request<[input: Fields]>('rag:collection:create', 1),
    update: request<[id: string, patch: Fields]>('rag:collection:update', 2),
    delete: request<[id: string]>('rag:collection:delete', 1),
  },
  embedder: {
    catalog: request<[]>('rag:embedder:catalog', 0),
    active: request<[]>('rag:embedder:active', 0),
    setActive: request<[id: string]>('rag:embedder:setActive', 1),
  },
  document: {
    list: request<[collectionId: string]>('rag:document:list', 1),
    ingest: request<[collectionId: string, files: Fields[]]>('rag:document:ingest', 2),
    reingest: request<[documentId: string]>('rag:document:reingest', 1),
    delete: request<[documentId: string]>('rag:document:delete', 1),
    cancel: request<[jobId: string]>('rag:document:cancel', 1),
    onProgress: event<Fields>('rag:document:progress'),
  },
  query: {
    run: request<[input: Fields]>('rag:query:run', 1),
  },
  attachments: {
    list: request<[conversationId: string]>('rag:attachments:list', 1),
    add: request<[input: Fields]>('rag:attachments:add', 1),
    remove: request<[input: Fields]>('rag:attachments:remove', 1),
  },
  chunk: {
    get: request<[chunkId: string]>('rag:chunk:get', 1),
  },
};
