import { event, unbuiltRequest } from '../declare';
import type { AgentRun, AgentRunEvent, AgentRunFilter } from '../records/agents';
import type { Fields } from '../records/common';
import type { Conversation } from '../records/conversations';
import type {
  SpawnedTask,
  TaskDeletePreview,
  TaskGraphPage,
  TaskGraphQuery,
  TaskMetadataAction,
  TaskSnapshot,
  TaskWaitResult,
  TaskWaitTarget,
} from '../records/task-graph';

export const tasks = {
  graph: unbuiltRequest<[query: TaskGraphQuery], TaskGraphPage>('tasks:graph', 1),
  readGraphTask: unbuiltRequest<[taskId: string], TaskSnapshot>('tasks:readGraphTask', 1),
  waitGraph: unbuiltRequest<[targets: TaskWaitTarget[], timeoutMs?: number], TaskWaitResult>('tasks:waitGraph', 2),
  updateMetadata: unbuiltRequest<[taskId: string, action: TaskMetadataAction, value?: string], Conversation>(
    'tasks:updateMetadata',
    3,
  ),
  previewDelete: unbuiltRequest<[taskId: string], TaskDeletePreview>('tasks:previewDelete', 1),
  deleteGraphTask: unbuiltRequest<[taskId: string, previewToken: string], { deleted: true } & TaskDeletePreview>(
    'tasks:deleteGraphTask',
    2,
  ),
  spawn: unbuiltRequest<[payload: Fields]>('tasks:spawn', 1),
  list: unbuiltRequest<[filter?: AgentRunFilter], AgentRun[]>('tasks:list', 1),
  get: unbuiltRequest<[id: string]>('tasks:get', 1),
  output: unbuiltRequest<[id: string]>('tasks:output', 1),
  stop: unbuiltRequest<[id: string]>('tasks:stop', 1),
  update: unbuiltRequest<[id: string, patch: Fields]>('tasks:update', 2),
  onNotify: event<AgentRunEvent>('agent:run:notify'),
  onSpawned: event<SpawnedTask>('tasks:spawned'),
};
