// The rules of a goal's life, without storage or clock.

import { randomUUID } from 'node:crypto';
import type { Goal, GoalActor, GoalEdit, GoalLifecycleStatus, GoalStatus, GoalTransitionRequest } from '#bridge';

export type NewGoal = GoalEdit & { title: string; actor?: GoalActor };

/**
 * Open, paused and blocked goals share the status `open`, so the lifecycle status can't be worked
 * out from `status`.
 */
const STATUS_OF: Record<GoalLifecycleStatus, GoalStatus> = {
  open: 'open',
  active: 'in_progress',
  paused: 'open',
  blocked: 'open',
  completed: 'done',
  aborted: 'abandoned',
};

/**
 * These texts are stored as the blocker, and `isOutOfBudget` knows a budget block by them alone.
 * If they changed, goals already blocked would no longer be recognised.
 */
const OUT_OF_TOKENS = 'token-budget-exhausted';
const OUT_OF_TIME = 'time-budget-exhausted';

export function openGoal(input: NewGoal, now: number): Goal {
  const tokenBudget = countOrNull(input.tokenBudget, 'tokenBudget');
  const timeBudgetMs = countOrNull(input.timeBudgetMs, 'timeBudgetMs');
  return {
    id: randomUUID(),
    title: requireText(input.title, 'create_goal: title is required'),
    description: input.description,
    dueDate: input.dueDate,
    lifecycleStatus: 'open',
    status: 'open',
    lastActor: input.actor ?? 'model',
    tokenBudget,
    tokenUsed: 0,
    timeBudgetMs,
    elapsedMs: 0,
    activeSince: null,
    pausedAt: null,
    completedAt: null,
    abortedAt: null,
    blocker: null,
    completion: null,
    transitionReason: null,
    loopId: null,
    loopMaxIterations: null,
    loopMaxWallclockMs: null,
    loopTokenBudget: null,
    createdAt: now,
    updatedAt: now,
  };
}

/** The goal after any action but "clear". Throws when the action is refused. */
export function afterTransition(goal: Goal, request: GoalTransitionRequest, now: number): Goal {
  // A blank reason keeps the earlier one. Actor and reason are set before the budget check, which
  // may replace both.
  let next: Goal = {
    ...afterAction(goal, request, now),
    lastActor: request.actor,
    transitionReason: request.reason?.trim() || goal.transitionReason,
    updatedAt: now,
  };
  // Resuming isn't checked, so a goal blocked by its budget can run again, but the next edit or
  // usage blocks it once more unless the budget has been raised or removed.
  const budgetsCount = request.action === 'edit' || request.action === 'record_usage';
  if (budgetsCount && !isTerminal(next)) next = applyBudgetBlock(next, now);
  // Derived last, because the budget check can still turn an active goal into a blocked one.
  return { ...next, status: STATUS_OF[next.lifecycleStatus] };
}

/** The goal with its running span counted into `elapsedMs`. */
export function withRunningSpan(goal: Goal, now: number): Goal {
  // A `now` before `activeSince` adds 0 rather than taking time away. `activeSince` stays as it
  // is, so saving this result would count the span twice; `accrued` closes the span for that
  // purpose.
  const since = goal.lifecycleStatus === 'active' ? goal.activeSince : null;
  return { ...goal, elapsedMs: goal.elapsedMs + Math.max(0, now - (since ?? now)) };
}

export function isOutOfBudget({ blocker }: Goal): boolean {
  return blocker === OUT_OF_TOKENS || blocker === OUT_OF_TIME;
}

function afterAction(goal: Goal, request: GoalTransitionRequest, now: number): Goal {
  const { action } = request;
  const requireState = (...allowed: GoalLifecycleStatus[]) => {
    if (allowed.includes(goal.lifecycleStatus)) return;
    throw new Error(`update_goal: ${action} requires ${allowed.join(' or ')} status, got ${goal.lifecycleStatus}.`);
  };
  const refuseTerminal = () => {
    if (isTerminal(goal)) throw new Error(`update_goal: cannot ${action} a ${goal.lifecycleStatus} goal.`);
  };

  switch (action) {
    case 'edit':
      // Edits are allowed in every state, even on a completed goal.
      return edited(goal, request);
    case 'start':
      requireState('open');
      return { ...goal, lifecycleStatus: 'active', activeSince: now, pausedAt: null };
    case 'pause':
      requireState('active');
      return { ...accrued(goal, now), lifecycleStatus: 'paused', pausedAt: now };
    case 'resume':
      requireState('paused', 'blocked');
      // The span begins anew at `now`, so the time spent paused or blocked isn't counted.
      return { ...goal, lifecycleStatus: 'active', activeSince: now, pausedAt: null, blocker: null };
    case 'block': {
      refuseTerminal();
      const blocker = requireText(request.blocker, 'update_goal: blocker is required for action=block.');
      return { ...accrued(goal, now), lifecycleStatus: 'blocked', blocker };
    }
    case 'complete': {
      refuseTerminal();
      const completion = requireText(request.completion, 'update_goal: completion is required for action=complete.');
      return { ...accrued(goal, now), lifecycleStatus: 'completed', completedAt: now, completion, blocker: null };
    }
    case 'abort':
      refuseTerminal();
      return { ...accrued(goal, now), lifecycleStatus: 'aborted', abortedAt: now };
    case 'record_usage':
      refuseTerminal();
      // Counts the running span and begins a new one at `now`, so no time is counted twice. With
      // 500 ms elapsed, active since 2000, a `now` of 5000 and 200 reported, `elapsedMs` becomes
      // 500 + 3000 + 200 = 3700.
      return {
        ...goal,
        tokenUsed: goal.tokenUsed + (countOrNull(request.tokensUsed, 'tokensUsed') ?? 0),
        elapsedMs: accrued(goal, now).elapsedMs + (countOrNull(request.elapsedMs, 'elapsedMs') ?? 0),
        activeSince: goal.lifecycleStatus === 'active' ? now : null,
      };
    // `transitionGoal` handles `clear` before it gets here. Unknown text can still arrive, because
    // the types don't hold at run time.
    default:
      throw new Error(`update_goal: unknown action "${action}".`);
  }
}

function edited(goal: Goal, edit: GoalEdit): Goal {
  // A default replaces only undefined. So a missing field keeps its value, while a null budget
  // removes the limit.
  const {
    title = goal.title,
    description = goal.description,
    dueDate = goal.dueDate,
    tokenBudget = goal.tokenBudget,
    timeBudgetMs = goal.timeBudgetMs,
  } = edit;
  return {
    ...goal,
    title: requireText(title, 'update_goal: title is required'),
    description,
    dueDate,
    tokenBudget: countOrNull(tokenBudget, 'tokenBudget'),
    timeBudgetMs: countOrNull(timeBudgetMs, 'timeBudgetMs'),
  };
}

/** Only accrued time counts against the budget, not the running span. */
function applyBudgetBlock(goal: Goal, now: number): Goal {
  const outOfTokens = goal.tokenBudget !== null && goal.tokenUsed >= goal.tokenBudget;
  // With a budget of 1000, nothing elapsed and a span running since 0, an edit at 5000 leaves the
  // goal active. Usage recorded at 5000 instead adds the span first, and so blocks it.
  const outOfTime = goal.timeBudgetMs !== null && goal.elapsedMs >= goal.timeBudgetMs;
  if (!outOfTokens && !outOfTime) return goal;
  // When both budgets have run out, the tokens are named.
  const blocker = outOfTokens ? OUT_OF_TOKENS : OUT_OF_TIME;
  return { ...accrued(goal, now), lifecycleStatus: 'blocked', blocker, lastActor: 'system', transitionReason: blocker };
}

/** Ends the running span. */
function accrued(goal: Goal, now: number): Goal {
  return { ...withRunningSpan(goal, now), activeSince: null };
}

function isTerminal({ lifecycleStatus }: Goal): boolean {
  return lifecycleStatus === 'completed' || lifecycleStatus === 'aborted';
}

function requireText(value: string | undefined, refusal: string): string {
  const text = String(value ?? '').trim();
  if (!text) throw new Error(refusal);
  return text;
}

function countOrNull(value: number | null | undefined, field: string): number | null {
  if (value === undefined || value === null) return null;
  // `isInteger` also refuses NaN, infinity and numbers given as strings.
  if (Number.isInteger(value) && value >= 0) return value;
  throw new Error(`update_goal: "${field}" must be a non-negative integer or null.`);
}
