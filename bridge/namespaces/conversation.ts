import { request } from '../declare';
import type { Fields } from '../records/common';

export const conversation = {
  getDraft: request<[owner: string]>('conversation:getDraft', 1),
  setDraft: request<[owner: string, patch: Fields]>('conversation:setDraft', 2),
  list: request<[]>('conversation:list', 0),
  get: request<[id: string]>('conversation:get', 1),
  create: request<[model: string, opts?: Fields]>('conversation:create', 2),
  delete: request<[id: string]>('conversation:delete', 1),
  updateTitle: request<[id: string, title: string]>('conversation:updateTitle', 2),
  getMessages: request<[id: string]>('conversation:getMessages', 1),
  appendSystem: request<[id: string, content: string]>('conversation:appendSystem', 2),
  setModel: request<[id: string, model: string]>('conversation:setModel', 2),
  fork: request<[input: Fields]>('conversation:fork', 1),
  lineage: request<[conversationId: string]>('conversation:lineage', 1),
  compact: request<[id: string]>('conversation:compact', 1),
};
