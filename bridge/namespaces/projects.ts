import { request } from '../declare';
import type { Fields } from '../records/common';

export const projects = {
  list: request<[args: Fields]>('projects:list', 1),
  get: request<[id: string]>('projects:get', 1),
  create: request<[input: Fields]>('projects:create', 1),
  rename: request<[id: string, name: string]>('projects:rename', 2),
  setPinned: request<[id: string, pinned: boolean]>('projects:setPinned', 2),
  setArchived: request<[id: string, archived: boolean]>('projects:setArchived', 2),
  delete: request<[id: string]>('projects:delete', 1),
  openFolder: request<[id: string]>('projects:openFolder', 1),
  copyPath: request<[id: string]>('projects:copyPath', 1),
  assignConversation: request<[conversationId: string, projectId: string]>('projects:assignConversation', 2),
  ensureForPath: request<[path: string, fallbackName?: string]>('projects:ensureForPath', 2),
  select: request<[id: string]>('projects:select', 1),
  update: request<[id: string, patch: Fields]>('projects:update', 2),
};
