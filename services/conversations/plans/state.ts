import { GLOBAL_KEY, type PlanGoalStateEntry } from '#bridge';
import { applyGoalLoopTransition } from './goal-loop';
import { loadKeys, loadState, removeState } from './persistence';

/** Every key that has a step or a goal. */
export function getAllPlanGoalState(): PlanGoalStateEntry[] {
  return loadKeys()
    .map(loadState)
    .filter(({ planSteps, goals }) => planSteps.length > 0 || goals.length > 0);
}

export function clearConversationState(conversationId?: string): void {
  clear([loadState(conversationId ?? GLOBAL_KEY)]);
}

/** Answers the keys that had a plan or a goal. */
export function clearAllState(): string[] {
  return clear(getAllPlanGoalState());
}

/** Tells the loops of these goals, which would otherwise go on working for goals that are gone. */
function clear(entries: PlanGoalStateEntry[]): string[] {
  const keys = entries.map(({ conversationId }) => conversationId);
  removeState(keys, () => {
    for (const { conversationId, goals } of entries) {
      for (const goal of goals) applyGoalLoopTransition(conversationId, goal, 'clear');
    }
  });
  return keys;
}
