/*
 * Joins two families: tasks in a graph, addressed by taskId, and agent runs, addressed by id
 * through get, output, stop and update. Graph tasks can be queried, awaited, edited and deleted;
 * spawned tasks and agent run changes also arrive as events.
 */
import { event, request } from '../declare';
import type { AgentRun, AgentRunEvent, AgentRunFilter, AgentRunOutput, TaskStopResult } from '../records/agents';
import type { Conversation } from '../records/conversations';
import type {
  SpawnedTask,
  SpawnTaskInput,
  SpawnTaskResult,
  TaskDeletePreview,
  TaskGraphPage,
  TaskGraphQuery,
  TaskMetadataAction,
  TaskSnapshot,
  TaskWaitResult,
  TaskWaitTarget,
} from '../records/task-graph';

/**
 * deleteGraphTask requires a previewToken, so previewDelete has to come first and its result be
 * kept until the user confirms. list returns agent runs, not graph tasks, which come from graph.
 * onNotify uses the channel agent:run:notify, outside the tasks: prefix.
 */
export const tasks = {
  graph: request<[query: TaskGraphQuery], TaskGraphPage>('tasks:graph', 1),
  readGraphTask: request<[taskId: string], TaskSnapshot>('tasks:readGraphTask', 1),
  waitGraph: request<[targets: TaskWaitTarget[], timeoutMs?: number], TaskWaitResult>('tasks:waitGraph', 2),
  updateMetadata: request<[taskId: string, action: TaskMetadataAction, value?: string], Conversation>(
    'tasks:updateMetadata',
    3,
  ),
  previewDelete: request<[taskId: string], TaskDeletePreview>('tasks:previewDelete', 1),
  deleteGraphTask: request<[taskId: string, previewToken: string], { deleted: true } & TaskDeletePreview>(
    'tasks:deleteGraphTask',
    2,
  ),
  spawn: request<[payload: SpawnTaskInput], SpawnTaskResult>('tasks:spawn', 1),
  list: request<[filter?: AgentRunFilter], AgentRun[]>('tasks:list', 1),
  get: request<[id: string], AgentRun>('tasks:get', 1),
  output: request<[id: string], AgentRunOutput>('tasks:output', 1),
  stop: request<[id: string], TaskStopResult>('tasks:stop', 1),
  update: request<[id: string, patch: { label?: string }], AgentRun>('tasks:update', 2),
  onNotify: event<AgentRunEvent>('agent:run:notify'),
  onSpawned: event<SpawnedTask>('tasks:spawned'),
};
