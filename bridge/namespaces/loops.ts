/*
 * Binds two neighbouring sets of calls: wakeups, which are scheduled, listed and cancelled, and
 * loops, which carry a backlog of tasks and a record of runs. A loop's id is the key for pausing,
 * resuming, stopping, filling the backlog and reading runs. Fired wakeups and the steps of an
 * iteration come back as events.
 */
import { event, eventGroup, request } from '../declare';
import type { Message } from '../records/conversations';
import type {
  Loop,
  LoopBacklogItem,
  LoopFilter,
  LoopInput,
  LoopRun,
  LoopWakeup,
  LoopWakeupFilter,
  LoopWakeupInput,
} from '../records/loops';

/**
 * list returns wakeups, while loops come from listLoops. getLoop, pause, resume and stop can
 * answer null, which callers must handle. Only started carries backlogId, so a listener that needs
 * it at done or failed must keep it, keyed by id and iteration. The events use the prefix loop:,
 * the requests loops:.
 */
export const loops = {
  schedule: request<[input: LoopWakeupInput], LoopWakeup>('loops:schedule', 1),
  cancel: request<[id: string], { cancelled: boolean }>('loops:cancel', 1),
  list: request<[filter?: LoopWakeupFilter], LoopWakeup[]>('loops:list', 1),
  create: request<[input: LoopInput], Loop>('loops:create', 1),
  listLoops: request<[filter?: LoopFilter], Loop[]>('loops:listLoops', 1),
  getLoop: request<[id: string], Loop | null>('loops:getLoop', 1),
  pause: request<[id: string], Loop | null>('loops:pause', 1),
  resume: request<[id: string], Loop | null>('loops:resume', 1),
  stop: request<[id: string, reason?: string], Loop | null>('loops:stop', 2),
  deleteLoop: request<[id: string], { deleted: boolean }>('loops:deleteLoop', 1),
  listBacklog: request<[loopId: string], LoopBacklogItem[]>('loops:listBacklog', 1),
  enqueue: request<[loopId: string, tasks: string[]], LoopBacklogItem[]>('loops:enqueue', 2),
  reorderBacklog: request<[loopId: string, orderedIds: string[]], LoopBacklogItem[]>('loops:reorderBacklog', 2),
  removeBacklog: request<[id: string], { removed: boolean }>('loops:removeBacklog', 1),
  listRuns: request<[loopId: string, limit?: number], LoopRun[]>('loops:listRuns', 2),
  onFired: event<{ wakeup: LoopWakeup; message: Message }>('loop:wakeup:fired'),
  onLoopEvent: eventGroup({
    started: event<{ id: string; iteration: number; backlogId: string }>('loop:iteration:start'),
    done: event<{ id: string; iteration: number }>('loop:iteration:done'),
    failed: event<{ id: string; iteration: number; error: string }>('loop:iteration:error'),
    stopped: event<{ id: string; reason: string }>('loop:stopped'),
  }),
};
