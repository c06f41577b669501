import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const workflows = {
  list: request<[]>('workflows:list', 0),
  validate: request<[input: Fields]>('workflows:validate', 1),
  save: request<[input: Fields]>('workflows:save', 1),
  runInline: request<[input: Fields]>('workflows:runInline', 1),
  run: request<[input: Fields]>('workflows:run', 1),
  stop: request<[runId: string]>('workflows:stop', 1),
  onProgress: event<Fields>('workflow:progress'),
};
