import type { Goal, GoalAction } from '#bridge';
import { isOutOfBudget } from '#services/conversations';
import { abortLoopIteration } from '../runner/turn';
import { getLoop, haltLoop, resumeLoop } from '../store/loops';
import { requireLoopsEnabled } from './binding';

/** Keeps a goal's loop in step with the goal. Throwing refuses the goal's change. */
export function steerGoalLoop(_conversationId: string, goal: Goal, action: GoalAction): void {
  const { loopId, lifecycleStatus: status } = goal;
  if (!loopId || !getLoop(loopId)) return;

  if (action === 'clear') {
    abortLoopIteration(loopId);
    haltLoop(loopId, 'stopped', 'goal-cleared');
  } else if (status === 'active') {
    requireLoopsEnabled();
    // A mere edit must not restart a loop that the user has stopped.
    if (action === 'start' || action === 'resume') resumeLoop(loopId);
  } else {
    // A model that ends its own goal does so inside the iteration's turn, and still has its answer to give.
    if (goal.lastActor === 'user' || isOutOfBudget(goal)) abortLoopIteration(loopId);
    if (status === 'paused' || status === 'blocked') haltLoop(loopId, 'paused', goal.blocker || `goal-${status}`);
    if (status === 'completed') haltLoop(loopId, 'done', 'goal-completed');
    if (status === 'aborted') haltLoop(loopId, 'stopped', 'goal-aborted');
  }
}
