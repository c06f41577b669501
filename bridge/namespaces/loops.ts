import { event, eventGroup, unbuiltRequest } from '../declare';
import type { Fields, TaskEvent } from '../records/common';
import type { Message } from '../records/conversations';

export const loops = {
  schedule: unbuiltRequest<[input: Fields]>('loops:schedule', 1),
  cancel: unbuiltRequest<[id: string]>('loops:cancel', 1),
  list: unbuiltRequest<[filter?: Fields]>('loops:list', 1),
  create: unbuiltRequest<[input: Fields]>('loops:create', 1),
  listLoops: unbuiltRequest<[filter?: Fields]>('loops:listLoops', 1),
  getLoop: unbuiltRequest<[id: string]>('loops:getLoop', 1),
  pause: unbuiltRequest<[id: string]>('loops:pause', 1),
  resume: unbuiltRequest<[id: string]>('loops:resume', 1),
  stop: unbuiltRequest<[id: string, reason?: string]>('loops:stop', 2),
  deleteLoop: unbuiltRequest<[id: string]>('loops:deleteLoop', 1),
  listBacklog: unbuiltRequest<[loopId: string]>('loops:listBacklog', 1),
  enqueue: unbuiltRequest<[loopId: string, tasks: string[]]>('loops:enqueue', 2),
  reorderBacklog: unbuiltRequest<[loopId: string, orderedIds: string[]]>('loops:reorderBacklog', 2),
  removeBacklog: unbuiltRequest<[id: string]>('loops:removeBacklog', 1),
  listRuns: unbuiltRequest<[loopId: string, limit?: number]>('loops:listRuns', 2),
  onFired: event<{ wakeup: TaskEvent; message: Message }>('loop:wakeup:fired'),
  onLoopEvent: eventGroup({
    started: event<Fields>('loop:iteration:start'),
    done: event<Fields>('loop:iteration:done'),
    failed: event<Fields>('loop:iteration:error'),
    stopped: event<Fields>('loop:stopped'),
  }),
};
