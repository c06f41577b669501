import type { Goal, GoalAction } from '#bridge';
import { slot } from '#services/base';
import { withRunningSpan } from './lifecycle';

/**
 * Keeps a goal's loop in step with it. It receives the goal as it is about to be saved (for "clear", as it was)
 * and runs in the transaction of that save: throwing refuses the change.
 */
export const goalLoopTransitionHandler = slot<(conversationId: string, goal: Goal, action: GoalAction) => void>(
  'goalLoopTransitionHandler',
  () => {},
);

export function applyGoalLoopTransition(key: string, goal: Goal, action: GoalAction): void {
  goalLoopTransitionHandler.get()(key, withRunningSpan(goal, Date.now()), action);
}
