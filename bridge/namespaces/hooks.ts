import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const hooks = {
  list: unbuiltRequest<[]>('hooks:list', 0),
  create: unbuiltRequest<[input: Fields]>('hooks:create', 1),
  update: unbuiltRequest<[id: string, patch: Fields]>('hooks:update', 2),
  delete: unbuiltRequest<[id: string]>('hooks:delete', 1),
  test: unbuiltRequest<[payload: Fields]>('hooks:test', 1),
};
