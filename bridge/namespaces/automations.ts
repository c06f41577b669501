import { request } from '../declare';
import type { Fields } from '../records/common';

export const automations = {
  list: request<[]>('automations:list', 0),
  create: request<[input: Fields]>('automations:create', 1),
  update: request<[id: string, patch: Fields]>('automations:update', 2),
  delete: request<[id: string]>('automations:delete', 1),
  runNow: request<[id: string]>('automations:runNow', 1),
  validateCron: request<[expr: string]>('automations:validateCron', 1),
};
