import { request } from '../declare';
import type { Fields } from '../records/common';

export const hooks = {
  list: request<[]>('hooks:list', 0),
  create: request<[input: Fields]>('hooks:create', 1),
  update: request<[id: string, patch: Fields]>('hooks:update', 2),
  delete: request<[id: string]>('hooks:delete', 1),
  test: request<[payload: Fields]>('hooks:test', 1),
};
