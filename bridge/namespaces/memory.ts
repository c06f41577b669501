/*
 * Serves two forms of memory side by side: entries with a numeric id, handled by add and update,
 * and named files, handled by write, read and search. onAdded reports an entry, onChanged a list
 * of files.
 */
import { event, request } from '../declare';
import type {
  BrokenMemoryLink,
  LegacyMemoryEntry,
  MemoryFile,
  MemoryFilter,
  MemoryWriteInput,
} from '../records/memory';

/**
 * delete takes either key: a number for an entry, a string for a file name. The result type of
 * list is a union that the filter does not narrow, so callers must tell the two shapes apart
 * themselves.
 */
export const memory = {
  /** With a filter, even an empty one: memory files, newest change first. Without: numbered entries, oldest first. */
  list: request<[filter?: MemoryFilter], MemoryFile[] | LegacyMemoryEntry[]>('memory:list', 1),
  add: request<[content: string], LegacyMemoryEntry>('memory:add', 1),
  update: request<[id: number, content: string], LegacyMemoryEntry>('memory:update', 2),
  delete: request<[idOrName: string | number], null>('memory:delete', 1),
  clear: request<[], null>('memory:clear', 0),
  export: request<[], string>('memory:export', 0),
  import: request<[entriesOrJson: unknown[] | string], null>('memory:import', 1),
  write: request<[payload: MemoryWriteInput], MemoryFile>('memory:write', 1),
  read: request<[name: string], MemoryFile>('memory:read', 1),
  search: request<[query: string, limit?: number], MemoryFile[]>('memory:search', 2),
  readIndex: request<[projectSlug?: string], string>('memory:readIndex', 1),
  listBrokenLinks: request<[projectSlug?: string], BrokenMemoryLink[]>('memory:listBrokenLinks', 1),
  onAdded: event<LegacyMemoryEntry>('memory:added'),
  onChanged: event<MemoryFile[]>('memory:changed'),
};
