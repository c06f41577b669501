import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const tasks = {
  graph: unbuiltRequest<[query: Fields]>('tasks:graph', 1),
  readGraphTask: unbuiltRequest<[taskId: string]>('tasks:readGraphTask', 1),
  waitGraph: unbuiltRequest<[targets: unknown[], timeoutMs?: number]>('tasks:waitGraph', 2),
  updateMetadata: unbuiltRequest<[taskId: string, action: string, value?: string | boolean]>('tasks:updateMetadata', 3),
  previewDelete: unbuiltRequest<[taskId: string]>('tasks:previewDelete', 1),
  deleteGraphTask: unbuiltRequest<[taskId: string, previewToken: string]>('tasks:deleteGraphTask', 2),
  spawn: unbuiltRequest<[payload: Fields]>('tasks:spawn', 1),
  list: unbuiltRequest<[filter?: Fields]>('tasks:list', 1),
  get: unbuiltRequest<[id: string]>('tasks:get', 1),
  output: unbuiltRequest<[id: string]>('tasks:output', 1),
  stop: unbuiltRequest<[id: string]>('tasks:stop', 1),
  update: unbuiltRequest<[id: string, patch: Fields]>('tasks:update', 2),
  onNotify: event<Fields>('agent:run:notify'),
  onSpawned: event<Fields>('tasks:spawned'),
};
