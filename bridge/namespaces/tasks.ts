import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const tasks = {
  graph: request<[query: Fields]>('tasks:graph', 1),
  readGraphTask: request<[taskId: string]>('tasks:readGraphTask', 1),
  waitGraph: request<[targets: unknown[], timeoutMs?: number]>('tasks:waitGraph', 2),
  updateMetadata: request<[taskId: string, action: string, value?: string | boolean]>('tasks:updateMetadata', 3),
  previewDelete: request<[taskId: string]>('tasks:previewDelete', 1),
  deleteGraphTask: request<[taskId: string, previewToken: string]>('tasks:deleteGraphTask', 2),
  spawn: request<[payload: Fields]>('tasks:spawn', 1),
  list: request<[filter?: Fields]>('tasks:list', 1),
  get: request<[id: string]>('tasks:get', 1),
  output: request<[id: string]>('tasks:output', 1),
  stop: request<[id: string]>('tasks:stop', 1),
  update: request<[id: string, patch: Fields]>('tasks:update', 2),
  onNotify: event<Fields>('agent:run:notify'),
  onSpawned: event<Fields>('tasks:spawned'),
};
