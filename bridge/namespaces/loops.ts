import { event, eventGroup, request } from '../declare';
import type { Fields } from '../records/common';

export const loops = {
  schedule: request<[input: Fields]>('loops:schedule', 1),
  cancel: request<[id: string]>('loops:cancel', 1),
  list: request<[filter?: Fields]>('loops:list', 1),
  create: request<[input: Fields]>('loops:create', 1),
  listLoops: request<[filter?: Fields]>('loops:listLoops', 1),
  getLoop: request<[id: string]>('loops:getLoop', 1),
  pause: request<[id: string]>('loops:pause', 1),
  resume: request<[id: string]>('loops:resume', 1),
  stop: request<[id: string, reason?: string]>('loops:stop', 2),
  deleteLoop: request<[id: string]>('loops:deleteLoop', 1),
  listBacklog: request<[loopId: string]>('loops:listBacklog', 1),
  enqueue: request<[loopId: string, tasks: string[]]>('loops:enqueue', 2),
  reorderBacklog: request<[loopId: string, orderedIds: string[]]>('loops:reorderBacklog', 2),
  removeBacklog: request<[id: string]>('loops:removeBacklog', 1),
  listRuns: request<[loopId: string, limit?: number]>('loops:listRuns', 2),
  onFired: event<Fields>('loop:wakeup:fired'),
  onLoopEvent: eventGroup({
    started: event<Fields>('loop:iteration:start'),
    done: event<Fields>('loop:iteration:done'),
    failed: event<Fields>('loop:iteration:error'),
    stopped: event<Fields>('loop:stopped'),
  }),
};
