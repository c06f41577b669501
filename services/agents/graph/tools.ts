/*
 * Offers the task graph to a model as three read-only tools: one lists tasks by page, one reads a
 * task with its descendants, one waits for a change. The handlers hand their arguments on and
 * answer with the result as JSON text; checks and clamping happen in the functions they call. The
 * cursor of a snapshot read here is what a later wait takes as `afterCursor`.
 */
import type { TaskGraphQuery, TaskWaitTarget, ToolRisk } from '#bridge';
import { nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { listTaskSnapshots } from './pages';
import { readTaskSnapshot } from './snapshot';
import { MAX_WAIT_TARGETS, waitForTasks } from './wait';

/**
 * Spread into all three definitions, so an edit here changes each of them. The cast is needed
 * because the bare array would be typed as `string[]`.
 */
export const READS_ONLY = {
  risks: ['read'] as ToolRisk[],
  requiresApproval: false,
  parallelizable: true,
  mutates: false,
};

/**
 * No list of required names is passed, so all three properties are optional. This `cursor` is for
 * paging and differs from the state cursor that `wait_tasks` compares.
 */
export const listTasksTool = nativeTool<TaskGraphQuery>(
  {
    name: 'list_tasks',
    title: 'List tasks',
    description:
      'List conversation tasks from the canonical task graph with stable cursor pagination and current status.',
    inputSchema: objectSchema({
      cursor: { type: 'string', description: 'Opaque cursor returned by a prior call.' },
      limit: { type: 'number', description: 'Page size from 1 to 200.' },
      rootConversationId: { type: 'string', description: 'Optional root conversation tree filter.' },
    }),
    ...READS_ONLY,
  },
  (query) => JSON.stringify(listTaskSnapshots(query)),
);

/**
 * The range in the description is enforced by `readTaskSnapshot`, which clamps to 0 to 200 with
 * 100 as its fallback. An unknown id throws there, so there is no empty answer to handle.
 */
export const readTaskTool = nativeTool<{ taskId: string; descendantLimit?: number }>(
  {
    name: 'read_task',
    title: 'Read task',
    description: 'Read one task and its bounded descendant graph. Accepts a conversation id or a typed graph node id.',
    inputSchema: objectSchema(
      {
        taskId: { type: 'string', description: 'Conversation id or typed task graph node id.' },
        descendantLimit: { type: 'number', description: 'Maximum descendants from 0 to 200.' },
      },
      ['taskId'],
    ),
    ...READS_ONLY,
  },
  ({ taskId, descendantLimit }) => JSON.stringify(readTaskSnapshot(taskId, descendantLimit)),
);

/**
 * The call's signal is passed on so that stopping the call ends the wait as 'cancelled'.
 * `maxItems` shares its constant with the check in `waitForTasks`; the "one to eight" in the
 * description has to be kept in step by hand.
 */
export const waitTasksTool = nativeTool<{ targets: TaskWaitTarget[]; timeoutMs?: number }>(
  {
    name: 'wait_tasks',
    title: 'Wait for tasks',
    description:
      'Wait without polling for one to eight tasks to change, time out, receive Steering, or be cancelled. Pass each prior cursor as afterCursor to suppress already-seen state.',
    inputSchema: objectSchema(
      {
        targets: {
          type: 'array',
          minItems: 1,
          maxItems: MAX_WAIT_TARGETS,
          items: objectSchema({ taskId: { type: 'string' }, afterCursor: { type: 'string' } }, ['taskId']),
        },
        timeoutMs: { type: 'number', description: 'Bounded timeout from 0 to 300000 ms.' },
      },
      ['targets'],
    ),
    ...READS_ONLY,
  },
  async ({ targets, timeoutMs }, { signal }) => JSON.stringify(await waitForTasks(targets, { timeoutMs, signal })),
);
