import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const automations = {
  list: unbuiltRequest<[]>('automations:list', 0),
  create: unbuiltRequest<[input: Fields]>('automations:create', 1),
  update: unbuiltRequest<[id: string, patch: Fields]>('automations:update', 2),
  delete: unbuiltRequest<[id: string]>('automations:delete', 1),
  runNow: unbuiltRequest<[id: string]>('automations:runNow', 1),
  validateCron: unbuiltRequest<[expr: string]>('automations:validateCron', 1),
};
