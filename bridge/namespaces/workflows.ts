import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const workflows = {
  list: unbuiltRequest<[]>('workflows:list', 0),
  validate: unbuiltRequest<[input: Fields]>('workflows:validate', 1),
  save: unbuiltRequest<[input: Fields]>('workflows:save', 1),
  runInline: unbuiltRequest<[input: Fields]>('workflows:runInline', 1),
  run: unbuiltRequest<[input: Fields]>('workflows:run', 1),
  stop: unbuiltRequest<[runId: string]>('workflows:stop', 1),
  onProgress: event<Fields>('workflow:progress'),
};
