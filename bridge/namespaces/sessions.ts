import { request, unbuiltRequest } from '../declare';
import type { Conversation, SessionFilter, SessionListOptions, SessionSearchHit } from '../records/conversations';

export const sessions = {
  list: request<[opts?: SessionListOptions], Conversation[]>('sessions:list', 1),
  archive: request<[id: string, archived: boolean], null>('sessions:archive', 2),
  setPinned: request<[id: string, pinned: boolean], null>('sessions:setPinned', 2),
  search: request<[query: string, limit?: number, opts?: SessionFilter], SessionSearchHit[]>('sessions:search', 3),
  listActive: unbuiltRequest<[limit?: number]>('sessions:list-active', 1),
};
