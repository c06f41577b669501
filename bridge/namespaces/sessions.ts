/*
 * Lists, archives, pins and searches sessions, with a separate call for the active ones.
 */
import { request } from '../declare';
import type { Conversation, SessionFilter, SessionListOptions, SessionSearchHit } from '../records/conversations';
import type { ActiveSession } from '../records/notices';

/**
 * Arguments are positional: filtering a search without a limit means search('x', undefined, opts).
 */
export const sessions = {
  list: request<[opts?: SessionListOptions], Conversation[]>('sessions:list', 1),
  archive: request<[id: string, archived: boolean], null>('sessions:archive', 2),
  setPinned: request<[id: string, pinned: boolean], null>('sessions:setPinned', 2),
  search: request<[query: string, limit?: number, opts?: SessionFilter], SessionSearchHit[]>('sessions:search', 3),
  listActive: request<[limit?: number], ActiveSession[]>('sessions:list-active', 1),
};
