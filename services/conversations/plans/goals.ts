/*
 * Reads and changes the goals of a conversation, or those under `GLOBAL_KEY` when no conversation
 * is given. A change to an existing goal loads it, checks the request, builds a new object and
 * saves that; transitions also hand the save a callback that steers the goal's loop. The rules of
 * each action lie in `afterTransition`, while this code adds authority, settings and time. Goals
 * are returned with their running span counted in, but saved with the span still open, since a
 * read would otherwise count it again.
 */
import {
  GLOBAL_KEY,
  type Goal,
  type GoalActor,
  type GoalEdit,
  type GoalStatus,
  type GoalTransitionRequest,
} from '#bridge';
import { strictClock } from '#services/base';
import { readSetting } from '#services/settings';
import { applyGoalLoopTransition } from './goal-loop';
import { afterTransition, type NewGoal, openGoal, withRunningSpan } from './lifecycle';
import { loadState, removeGoal, saveGoal } from './persistence';

interface GoalStatusUpdate extends GoalEdit {
  goalId: string;
  status?: GoalStatus;
  actor?: GoalActor;
  reason?: string;
  completion?: string;
}

interface GoalLoopBinding {
  loopId: string;
  maxIterations: number | null;
  maxWallclockMs: number | null;
  tokenBudget: number | null;
}

/**
 * Lists are ordered by `updatedAt`, so creations, transitions and bindings take their time from
 * this one clock, unless a request brings its own `now`.
 */
const monoNow = strictClock();

export function getGoal(conversationId: string | undefined, goalId: string): Goal | null {
  return listGoals(conversationId).find(({ id }) => id === goalId) ?? null;
}

/** Last updated first. */
export function listGoals(conversationId?: string): Goal[] {
  const { goals } = loadState(conversationId ?? GLOBAL_KEY);
  return goals.map(publicForm).sort((a, b) => b.updatedAt - a.updatedAt);
}

export function createGoal(conversationId: string | undefined, input: NewGoal): Goal {
  const goal = openGoal(input, monoNow());
  saveGoal(conversationId ?? GLOBAL_KEY, goal);
  return publicForm(goal);
}

/** Answers null for "clear". A transition that is refused, by its loop too, or cannot be saved changes nothing. */
export function transitionGoal(conversationId: string | undefined, request: GoalTransitionRequest): Goal | null {
  const key = conversationId ?? GLOBAL_KEY;
  if (request.action !== 'clear') return advanceGoal(key, request);
  // No state is checked here beyond permission, so a completed or aborted goal can be cleared as
  // well.
  const goal = permittedGoal(key, request);
  removeGoal(key, goal.id, () => applyGoalLoopTransition(key, goal, 'clear'));
  return null;
}

/** The older way: an edit, then the action that leads to `status`. The edit stays when that action is refused. */
export function updateGoal(conversationId: string | undefined, update: GoalStatusUpdate): Goal {
  const key = conversationId ?? GLOBAL_KEY;
  // `complete` refuses an empty completion, hence the default text. With the default actor
  // `abandoned` is refused, because the model may not abort.
  const { status, actor = 'model', completion = 'Marked done.' } = update;
  const advance = (action: GoalTransitionRequest['action']) =>
    advanceGoal(key, { ...update, action, actor, completion });
  const goal = advance('edit');
  if (status === goal.status) return goal;
  // The status `open` also stands for paused and blocked goals, so the lifecycle status decides. A
  // completed or aborted goal ends up at `resume`, which refuses it.
  if (status === 'in_progress') return advance(goal.lifecycleStatus === 'open' ? 'start' : 'resume');
  if (status === 'done') return advance('complete');
  if (status === 'abandoned') return advance('abort');
  return goal;
}

/** Binding the same loop again updates its ceilings. */
export function bindGoalLoop(conversationId: string | undefined, goalId: string, binding: GoalLoopBinding): Goal {
  const key = conversationId ?? GLOBAL_KEY;
  const goal = storedGoal(key, goalId, 'goal loop bridge');
  if (goal.loopId && goal.loopId !== binding.loopId) {
    throw new Error(`goal loop bridge: goal already owns loop "${goal.loopId}".`);
  }
  const bound: Goal = {
    ...goal,
    loopId: binding.loopId,
    loopMaxIterations: binding.maxIterations,
    loopMaxWallclockMs: binding.maxWallclockMs,
    loopTokenBudget: binding.tokenBudget,
    lastActor: 'system',
    transitionReason: 'loop-bound',
    updatedAt: monoNow(),
  };
  // Binding saves without a callback, so the loop's handler doesn't hear of it.
  saveGoal(key, bound);
  return publicForm(bound);
}

function advanceGoal(key: string, request: GoalTransitionRequest): Goal {
  // Permission and the rules of the action are settled before the save, so a refusal here writes
  // nothing. `??` keeps a `now` of 0.
  const goal = afterTransition(permittedGoal(key, request), request, request.now ?? monoNow());
  saveGoal(key, goal, () => applyGoalLoopTransition(key, goal, request.action));
  return publicForm(goal);
}

/** The goal that the request is about, provided that the actor and the settings allow the action. */
function permittedGoal(key: string, { goalId, action, actor }: GoalTransitionRequest): Goal {
  const goal = storedGoal(key, goalId, 'update_goal');
  if (actor === 'model' && (action === 'abort' || action === 'clear')) {
    throw new Error(`update_goal: model authority cannot ${action} a goal.`);
  }
  // Only goals with a loop depend on the setting; others start and resume regardless.
  if ((action === 'start' || action === 'resume') && goal.loopId && !readSetting('loopsEnabled')) {
    throw new Error('update_goal: loops are disabled; the goal-owned loop cannot be started.');
  }
  return goal;
}

function storedGoal(key: string, goalId: string, operation: string): Goal {
  const goal = loadState(key).goals.find(({ id }) => id === goalId);
  if (!goal) throw new Error(`${operation}: no goal with id "${goalId}"`);
  return goal;
}

function publicForm(goal: Goal): Goal {
  return withRunningSpan(goal, Date.now());
}
