import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const memory = {
  list: request<[filter?: Fields]>('memory:list', 1),
  add: request<[content: string]>('memory:add', 1),
  update: request<[id: number, content: string]>('memory:update', 2),
  delete: request<[idOrName: string | number]>('memory:delete', 1),
  clear: request<[]>('memory:clear', 0),
  export: request<[]>('memory:export', 0),
  import: request<[entries: unknown[]]>('memory:import', 1),
  write: request<[payload: Fields]>('memory:write', 1),
  read: request<[name: string]>('memory:read', 1),
  search: request<[query: string, limit?: number]>('memory:search', 2),
  readIndex: request<[projectSlug: string]>('memory:readIndex', 1),
  listBrokenLinks: request<[projectSlug: string]>('memory:listBrokenLinks', 1),
  onAdded: event<Fields>('memory:added'),
  onChanged: event<Fields[]>('memory:changed'),
};
