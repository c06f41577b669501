import { event, eventGroup, unbuiltRequest } from '../declare';
import type { Fields, TaskEvent } from '../records/common';
import type { Message } from '../records/conversations';
import type { Loop, LoopBacklogItem, LoopFilter, LoopInput, LoopWakeup, LoopWakeupFilter } from '../records/loops';

export const loops = {
  schedule: unbuiltRequest<[input: Fields]>('loops:schedule', 1),
  cancel: unbuiltRequest<[id: string], { cancelled: boolean }>('loops:cancel', 1),
  list: unbuiltRequest<[filter?: LoopWakeupFilter], LoopWakeup[]>('loops:list', 1),
  create: unbuiltRequest<[input: LoopInput], Loop>('loops:create', 1),
  listLoops: unbuiltRequest<[filter?: LoopFilter], Loop[]>('loops:listLoops', 1),
  getLoop: unbuiltRequest<[id: string]>('loops:getLoop', 1),
  pause: unbuiltRequest<[id: string], Loop | null>('loops:pause', 1),
  resume: unbuiltRequest<[id: string], Loop | null>('loops:resume', 1),
  stop: unbuiltRequest<[id: string, reason?: string], Loop | null>('loops:stop', 2),
  deleteLoop: unbuiltRequest<[id: string], { deleted: boolean }>('loops:deleteLoop', 1),
  listBacklog: unbuiltRequest<[loopId: string], LoopBacklogItem[]>('loops:listBacklog', 1),
  enqueue: unbuiltRequest<[loopId: string, tasks: string[]], LoopBacklogItem[]>('loops:enqueue', 2),
  reorderBacklog: unbuiltRequest<[loopId: string, orderedIds: string[]], LoopBacklogItem[]>('loops:reorderBacklog', 2),
  removeBacklog: unbuiltRequest<[id: string], { removed: boolean }>('loops:removeBacklog', 1),
  listRuns: unbuiltRequest<[loopId: string, limit?: number]>('loops:listRuns', 2),
  onFired: event<{ wakeup: TaskEvent; message: Message }>('loop:wakeup:fired'),
  onLoopEvent: eventGroup({
    started: event<Fields>('loop:iteration:start'),
    done: event<Fields>('loop:iteration:done'),
    failed: event<Fields>('loop:iteration:error'),
    stopped: event<Fields>('loop:stopped'),
  }),
};
