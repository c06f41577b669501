import { request } from '../declare';
import type { Fields } from '../records/common';

export const sessions = {
  list: request<[opts?: Fields]>('sessions:list', 1),
  archive: request<[id: string, archived: boolean]>('sessions:archive', 2),
  setPinned: request<[id: string, pinned: boolean]>('sessions:setPinned', 2),
  search: request<[query: string, limit?: number, opts?: Fields]>('sessions:search', 3),
  listActive: request<[limit?: number]>('sessions:list-active', 1),
};
