/*
 * Creates, finds, changes and deletes projects, and assigns conversations to them. There are no
 * events here, so a caller that shows projects has to ask again after a change.
 */
import { request } from '../declare';
import type { Project, ProjectInput, ProjectPatch } from '../records/projects';

/**
 * Several calls answer the literal true, so a failure cannot arrive as false and has to be handled
 * another way. assignConversation takes null where no project is meant.
 */
export const projects = {
  list: request<[options?: { includeArchived?: boolean }], Project[]>('projects:list', 1),
  get: request<[id: string], Project>('projects:get', 1),
  create: request<[input: ProjectInput], Project>('projects:create', 1),
  rename: request<[id: string, name: string], true>('projects:rename', 2),
  setPinned: request<[id: string, pinned: boolean], true>('projects:setPinned', 2),
  setArchived: request<[id: string, archived: boolean], true>('projects:setArchived', 2),
  delete: request<[id: string], true>('projects:delete', 1),
  openFolder: request<[id: string], true>('projects:openFolder', 1),
  copyPath: request<[id: string], true>('projects:copyPath', 1),
  assignConversation: request<[conversationId: string, projectId: string | null], true>(
    'projects:assignConversation',
    2,
  ),
  ensureForPath: request<[path: string, fallbackName?: string], Project>('projects:ensureForPath', 2),
  select: request<[id: string], Project>('projects:select', 1),
  update: request<[id: string, patch: ProjectPatch], Project>('projects:update', 2),
};
