// A goal can own one loop, and automations can be bound to the goal so that their runs wake that loop.

import type { Automation, Goal, Loop, LoopMode } from '#bridge';
import { bindGoalLoop, getGoal, transitionGoal } from '#services/conversations';
import { transaction } from '#services/db';
import { getAutomation, updateAutomation } from '../automations/store';
import { type LoopConfig, modelOfTask, readLoopConfig } from '../config';
import { checkCeilings } from '../runner/rules';
import { enqueueBacklog, inProgressBacklogItem, nextBacklogItem } from '../store/backlog';
import { createLoop, getLoop, type LoopCeilings, resumeLoop, updateLoop } from '../store/loops';

interface Binding extends Partial<LoopCeilings> {
  conversationId: string;
  goalId: string;
}

interface GoalLoopInput extends Binding, Partial<Pick<Loop, 'instruction' | 'model' | 'intervalSeconds'>> {
  mode: LoopMode;
  tasks?: string[];
}

/**
 * The checks come before the transaction, so a call that they refuse has written nothing. The
 * composed ceilings go to both the loop and the goal, because a later wake reads them back from
 * the goal.
 */
export function createGoalOwnedLoop(input: GoalLoopInput): { goal: Goal | null; loop: Loop } {
  const { conversationId, goalId, mode, intervalSeconds } = input;
  const ceilings = composeLoopCeilings(requireLoopsEnabled(), input);
  const goal = getGoal(conversationId, goalId) ?? refuse(`no goal with id "${goalId}".`);
  const status = goal.lifecycleStatus;
  if (status === 'completed' || status === 'aborted') refuse(`cannot bind a ${status} goal.`);
  if (goal.loopId) refuse(`goal already owns loop "${goal.loopId}".`);

  return transaction(() => {
    // Blank text falls through: a goal titled Ship without a description gives the instruction
    // Ship.
    const instruction = input.instruction?.trim() || goal.description || goal.title;
    const model = input.model || modelOfTask(conversationId);
    const { id: loopId } = createLoop({ conversationId, mode, instruction, model, intervalSeconds, ...ceilings });
    // The title is used when tasks is absent; an empty array counts as given.
    enqueueBacklog(loopId, input.tasks ?? [goal.title]);
    bindGoalLoop(conversationId, goalId, { loopId, ...ceilings });
    if (status === 'open') {
      transitionGoal(conversationId, { goalId, action: 'start', actor: 'system', reason: 'goal-owned-loop-started' });
    }
    return { goal: getGoal(conversationId, goalId), loop: requireLoop(loopId) };
  });
}

export function bindAutomationToGoal(input: Binding & { automationId: string }) {
  const { automationId, conversationId, goalId } = input;
  const config = requireLoopsEnabled();
  if (!getAutomation(automationId)) refuse(`no automation with id "${automationId}".`);
  const goal = getGoal(conversationId, goalId);
  if (!goal?.loopId) refuse('the goal does not own a loop.');
  const loop = requireLoop(goal.loopId);

  // The automation keeps its own ceilings, the loop the tightest of all levels. With 25 in the
  // settings and 2 asked for here, both get 2; with nothing asked for, the automation stores null
  // and the loop keeps what it had, unless the settings are tighter.
  const own = composeLoopCeilings(input);
  return transaction(() => ({
    automation: updateAutomation(automationId, {
      goalId,
      goalConversationId: conversationId,
      loopMaxIterations: own.maxIterations,
      loopMaxWallclockMs: own.maxWallclockMs,
      loopTokenBudget: own.tokenBudget,
    }),
    goal,
    loop: updateLoop(loop.id, composeLoopCeilings(config, loop, own)),
  }));
}

/** Makes the loop due at once. A wake that could lead to no work is refused, so that its run does not pass for done. */
export function wakeGoalFromAutomation(automation: Automation) {
  const { goalId, goalConversationId } = automation;
  const config = requireLoopsEnabled();
  if (!goalId || !goalConversationId) refuse('automation is not bound to a goal.');
  const goal = getGoal(goalConversationId, goalId);
  if (!goal?.loopId) refuse('bound goal has no owned loop.');
  if (goal.lifecycleStatus !== 'active') refuse(`bound goal is ${goal.lifecycleStatus}; wake refused.`);
  const loop = requireLoop(goal.loopId);
  // The loop's stored ceilings take no part here, so a limit of 2 set by one automation does not
  // hold when another without limits wakes the loop.
  const ceilings = composeLoopCeilings(config, ownCeilings(goal), ownCeilings(automation));
  // The fresh ceilings override the stored ones, while the loop's record supplies what has been
  // used so far.
  const reached = checkCeilings({ ...loop, ...ceilings });
  if (reached) refuse(`loop reached ${reached}; wake refused.`);

  return transaction(() => {
    // The prompt is queued just when nothing is waiting or in progress, so repeated wakes do not
    // pile up copies of it.
    if (!nextBacklogItem(loop.id) && !inProgressBacklogItem(loop.id)) enqueueBacklog(loop.id, [automation.prompt]);
    const { nextFireAt } = resumeLoop(loop.id, ceilings) ?? refuse('loop wake could not be persisted.');
    return { goalId, loopId: loop.id, nextFireAt, ceilings };
  });
}

/**
 * Hands back the config that it checked, so that the caller composes ceilings from the same
 * reading.
 */
export function requireLoopsEnabled(): LoopConfig {
  const config = readLoopConfig();
  return config.enabled ? config : refuse('loops are disabled.');
}

/** Each level can only tighten the others. What is not a positive integer sets no ceiling. */
function composeLoopCeilings(...levels: Partial<LoopCeilings>[]): LoopCeilings {
  function tightest(ceiling: keyof LoopCeilings): number | null {
    // Levels of 0, 25 and 10 give 10, because 0 is dropped before the minimum; -1, null and 2.5
    // are dropped likewise.
    const values = levels.map((level) => level[ceiling] ?? 0).filter((value) => Number.isInteger(value) && value > 0);
    // Math.min of nothing is Infinity, so an empty list is answered with null, which means no
    // ceiling.
    return values.length > 0 ? Math.min(...values) : null;
  }
  return {
    maxIterations: tightest('maxIterations'),
    maxWallclockMs: tightest('maxWallclockMs'),
    tokenBudget: tightest('tokenBudget'),
  };
}

function ownCeilings({ loopMaxIterations, loopMaxWallclockMs, loopTokenBudget }: Goal | Automation): LoopCeilings {
  return { maxIterations: loopMaxIterations, maxWallclockMs: loopMaxWallclockMs, tokenBudget: loopTokenBudget };
}

function requireLoop(id: string): Loop {
  return getLoop(id) ?? refuse(`no loop with id "${id}".`);
}

/**
 * The declared never lets TypeScript treat the code after a refusal as unreachable, so goal.loopId
 * counts as present after its check.
 */
function refuse(reason: string): never {
  throw new Error(`goal loop bridge: ${reason}`);
}
