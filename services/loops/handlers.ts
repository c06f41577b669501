/*
 * Connects the loop and wakeup requests of the bridge to the stores, adding the checks and the
 * aborts that the stores leave to their caller. Starting and resuming a loop need loops to be
 * enabled, while pausing, stopping and deleting work regardless. Nothing here runs an iteration: a
 * new or resumed loop becomes due, and the controller's tick picks it up.
 */
import { type Loop, type LoopInput, loops } from '#bridge';
import { asString, handle, idList, trimmedText } from '#services/base';
import { createConversation, getConversation } from '#services/conversations';
import { transaction } from '#services/db';
import { type LoopConfig, modelOfTask, readLoopConfig } from './config';
import { abortLoopIteration } from './runner/turn';
import { enqueueBacklog, listBacklog, removeBacklogItem, reorderBacklog, taskTexts } from './store/backlog';
import { createLoop, deleteLoop, getLoop, haltLoop, LOOP_MODES, listLoops, resumeLoop } from './store/loops';
import { listLoopRuns } from './store/runs';
import { cancelWakeup, listWakeups, scheduleWakeup } from './wakeups/wakeups';

export function registerLoopsHandlers(): void {
  handle(loops.schedule, scheduleWakeup);
  handle(loops.cancel, (id) => ({ cancelled: cancelWakeup(id) }));
  handle(loops.list, listWakeups);

  handle(loops.create, startLoop);
  handle(loops.listLoops, listLoops);
  handle(loops.getLoop, getLoop);
  handle(loops.pause, (id) => {
    // Halting alone lets a turn under way run to its end, as it does when the model halts its own
    // loop, so the turn is aborted as well.
    abortLoopIteration(id);
    return haltLoop(id, 'paused');
  });
  handle(loops.resume, (id) => {
    enabledConfig();
    return resumeLoop(id);
  });
  handle(loops.stop, (id, reason?) => {
    abortLoopIteration(id);
    return haltLoop(id, 'stopped', asString(reason) ?? 'user-stop');
  });
  // No abort here: a running turn may finish, and finishIteration copes with the missing rows.
  handle(loops.deleteLoop, (id) => ({ deleted: deleteLoop(id) }));

  handle(loops.listBacklog, listBacklog);
  handle(loops.enqueue, (loopId, tasks) => {
    if (!getLoop(loopId)) throw new Error('loop not found');
    return enqueueBacklog(loopId, tasks);
  });
  handle(loops.reorderBacklog, (loopId, orderedIds) => {
    reorderBacklog(loopId, idList(orderedIds));
    return listBacklog(loopId);
  });
  handle(loops.removeBacklog, (id) => ({ removed: removeBacklogItem(id) }));
  handle(loops.listRuns, listLoopRuns);
}

/**
 * Checks the settings and the input before the first write, so a refused request creates no
 * conversation.
 */
function startLoop(input: LoopInput): Loop {
  const { maxIterations, maxWallclockMs, tokenBudget } = enabledConfig();
  if (!LOOP_MODES.includes(input?.mode)) throw new Error('invalid loop mode');
  const instruction = trimmedText(input.instruction) || null;
  const tasks = taskTexts(input.tasks);
  // An instruction alone serves as the task too: ' Check ' yields one item 'Check', and the prompt
  // still opens with the instruction.
  if (tasks.length === 0 && instruction) tasks.push(instruction);
  if (tasks.length === 0) throw new Error('a loop needs at least one task or an instruction');

  // Conversation, loop and items are written together, so a failure midway leaves no loop without
  // a backlog.
  return transaction(() => {
    const model = asString(input.model) ?? modelOfTask(input.conversationId);
    // A missing or unknown conversation is replaced by a new one, hence the loop stores task.id
    // and not the id from the input.
    const task = (input.conversationId && getConversation(input.conversationId)) || createConversation(model);
    const loop = createLoop({
      conversationId: task.id,
      mode: input.mode,
      instruction,
      model,
      intervalSeconds: Number.isFinite(input.intervalSeconds) ? input.intervalSeconds : null,
      maxIterations,
      maxWallclockMs,
      tokenBudget,
    });
    enqueueBacklog(loop.id, tasks);
    return loop;
  });
}

function enabledConfig(): LoopConfig {
  const config = readLoopConfig();
  if (!config.enabled) throw new Error('Loops are disabled. Enable them in Settings → Loops.');
  return config;
}
