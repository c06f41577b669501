// How the model takes part in loops. None of these aborts an iteration: the model is inside its turn, and the runner
// honours the change when that ends.

import type { Fields, Loop, LoopWakeupInput } from '#bridge';
import { cutText, type NativeTool, nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { readLoopConfig } from '../config';
import { enqueueBacklog, inProgressBacklogItem, updateBacklogItem } from '../store/backlog';
import { getActiveLoopForConversation, haltLoop, updateLoop } from '../store/loops';
import { scheduleWakeup } from '../wakeups/wakeups';

/**
 * The lowest delay that `continue` can set, even when the configured minimum is smaller.
 */
const MIN_LOOP_DELAY_SECONDS = 30;
/**
 * Bounds the outcome text that is stored with a finished item.
 */
const RESULT_MAX_CHARS = 4000;

/**
 * What differs between the tools here. Risks and approval are the same for all of them and are
 * added in `taskTool`.
 */
type Facts = Pick<NativeTool['descriptor'], 'name' | 'title' | 'description' | 'inputSchema'>;
/**
 * A refusal is an answer, not an exception, so the model can read the reason within its turn and
 * choose another step.
 */
type LoopToolResult = ({ ok: true } & Fields) | { ok: false; error: string };

/**
 * `action` is a plain string although the schema lists the allowed words, which is why
 * `applyLoopControl` keeps a default branch.
 */
interface Control {
  action: string;
  reason?: string;
  delaySeconds?: number;
}

/**
 * `runIterationTurn` unlocks these by name before each turn, so a tool added to this list becomes
 * available to iterations without a change there. The wake-up needs only a conversation, while the
 * others also need a running or paused loop in it.
 */
export const loopTools: NativeTool[] = [
  taskTool<Omit<LoopWakeupInput, 'conversationId'>>(
    {
      name: 'schedule_wakeup',
      title: 'Schedule wake-up',
      description:
        'Schedule a follow-up prompt in the current conversation after a delay. Use it for self-paced loops, deferred checks and reminders that should come back into this conversation.',
      inputSchema: objectSchema(
        {
          delaySeconds: { type: 'number', description: 'The delay before the wake-up fires, in seconds.' },
          prompt: { type: 'string', description: 'The prompt to append as the scheduled user wake-up.' },
          reason: { type: 'string', description: 'A short reason, shown in the wake-up pill.' },
        },
        ['delaySeconds', 'prompt'],
      ),
    },
    (conversationId, args) => {
      // The conversation is spread last, so arguments cannot direct the wake-up to a different
      // one.
      const { id, fireAt, reason } = scheduleWakeup({ ...args, conversationId });
      return { scheduled: true, id, fireAt, reason };
    },
  ),
  activeLoopTool(
    {
      name: 'loop_enqueue',
      title: 'Enqueue loop tasks',
      description:
        "Append tasks to the current loop's backlog. An autonomous loop grows its work list with this as it finds new tasks.",
      inputSchema: objectSchema(
        { tasks: { type: 'array', items: { type: 'string' }, description: 'The tasks to append, in order.' } },
        ['tasks'],
      ),
    },
    applyLoopEnqueue,
  ),
  activeLoopTool(
    {
      name: 'loop_complete_task',
      title: 'Complete loop task',
      description:
        'Mark the backlog task that is in progress as done, with a short outcome, so that the progress ledger stays accurate and the work is not repeated.',
      inputSchema: objectSchema({ result: { type: 'string', description: 'A short summary of the outcome.' } }, [
        'result',
      ]),
    },
    applyLoopCompleteTask,
  ),
  activeLoopTool(
    {
      name: 'loop_control',
      title: 'Control the loop',
      description:
        'Steer the current loop: pause it, stop it, declare the mission complete, or continue after a delay of your choice (a self-paced cadence). Use mission_complete when nothing worth doing is left.',
      inputSchema: objectSchema(
        {
          action: { type: 'string', enum: ['pause', 'stop', 'mission_complete', 'continue'] },
          reason: { type: 'string', description: 'A short reason, shown to the user and stored as the stop reason.' },
          delaySeconds: {
            type: 'number',
            description: 'For continue: the seconds until the next iteration. Too few are raised to a floor.',
          },
        },
        ['action'],
      ),
    },
    applyLoopControl,
  ),
];

function applyLoopEnqueue(loop: Loop, { tasks }: { tasks: string[] }): LoopToolResult {
  // Counts what was stored, not what was sent: 'a', ' ' and 'b' behind a last position of 4 answer
  // 2 enqueued, at 5 and 6. If nothing but blanks came, nothing was written and the model is told
  // so.
  const positions = enqueueBacklog(loop.id, tasks).map(({ position }) => position);
  if (positions.length === 0) return { ok: false, error: 'no non-empty tasks provided' };
  return { ok: true, enqueued: positions.length, positions };
}

function applyLoopCompleteTask(loop: Loop, { result }: { result: string }): LoopToolResult {
  const item = inProgressBacklogItem(loop.id);
  if (!item) return { ok: false, error: 'no task is currently in progress' };
  // Once this is written the item no longer counts as in progress, so a repeated call does not
  // overwrite its result. The loop is still found by later calls in the turn, because its open run
  // counts too.
  updateBacklogItem(item.id, { status: 'done', result: cutText(result, RESULT_MAX_CHARS), finishedAt: Date.now() });
  return { ok: true, completed: item.id };
}

function applyLoopControl(loop: Loop, { action, reason, delaySeconds = 0 }: Control): LoopToolResult {
  // `haltLoop` also clears the next firing time. The loop is then no longer due, both for lack of
  // that time and because only running loops are picked.
  const halt = (status: 'paused' | 'stopped' | 'done', stopReason?: string): LoopToolResult => {
    haltLoop(loop.id, status, stopReason);
    return { ok: true, status };
  };
  switch (action) {
    case 'pause':
      return halt('paused');
    case 'stop':
      // The fallback makes sure that a reason is written. Without one, `haltLoop` would keep
      // whatever reason was stored before.
      return halt('stopped', trimmedText(reason) || 'model-stop');
    case 'mission_complete':
      return halt('done', trimmedText(reason) || 'mission-complete');
    case 'continue':
      return continueAfter(loop, delaySeconds);
    default:
      return { ok: false, error: `unknown action: ${action}` };
  }
}

/**
 * Sets when the next iteration is due, and does so only for a running loop while loops are
 * enabled. Every refusal comes before the write, so the old firing time then stays.
 */
function continueAfter(loop: Loop, delaySeconds: number): LoopToolResult {
  const { enabled, minIntervalSeconds } = readLoopConfig();
  if (!enabled) return { ok: false, error: 'loops are disabled in Settings' };
  // The lookup also yields paused loops, so they must be turned away here. Stopped and finished
  // ones do not get this far.
  if (loop.status === 'paused') return { ok: false, error: 'loop is paused — only the user can resume it' };
  // The largest of the three wins. With a configured minimum of 60, a delay of 10 becomes 60 and
  // 90.4 becomes 90; with a minimum of 5, a delay of 10 becomes 30. A missing delay counts as 0
  // and gives the floor.
  const seconds = Math.max(MIN_LOOP_DELAY_SECONDS, minIntervalSeconds, Math.round(delaySeconds));
  const nextFireAt = Date.now() + Math.round(seconds * 1000);
  // Touches the firing time alone and leaves the status as it is. `listDueLoops` picks the loop up
  // once the time it is given reaches this value.
  updateLoop(loop.id, { nextFireAt });
  return { ok: true, status: 'running', nextFireAt };
}

/**
 * Looks the loop up anew at each call, so `apply` gets its present status, and the model never has
 * to name a loop.
 */
function activeLoopTool<Args>(facts: Facts, apply: (loop: Loop, args: Args) => LoopToolResult): NativeTool {
  return taskTool<Args>(facts, (conversationId, args) => {
    const loop = getActiveLoopForConversation(conversationId);
    return loop ? apply(loop, args) : { ok: false, error: 'no active loop for this conversation' };
  });
}

/**
 * Wraps an answer as a tool and turns it into JSON text. A missing conversation throws, unlike the
 * refusals of the loop tools, since without it there is no place to look for a loop or to send a
 * wake-up.
 */
function taskTool<Args>(facts: Facts, answer: (conversationId: string, args: Args) => Fields): NativeTool {
  return nativeTool<Args>({ ...facts, risks: ['write'], requiresApproval: false }, (args, { conversationId }) => {
    if (!conversationId) throw new Error(`${facts.name} requires an active conversation`);
    return JSON.stringify(answer(conversationId, args));
  });
}
