/*
 * Connects the plan channels of the bridge to the plan, goal and mode functions. Handlers that
 * change or clear a plan, or switch the mode, emit a chat event once the change is made, so a
 * snapshot sent along shows the new state. Goal transitions emit nothing here and only return
 * their result.
 */
import { GLOBAL_KEY, plan } from '#bridge';
import { handle, requiredText } from '#services/base';
import { emitChatEvent } from '../store/chat-events';
import { isPlanModeActive, setPlanModeActive } from '../store/setters';
import { transitionGoal } from './goals';
import { clearAllState, clearConversationState, getAllPlanGoalState } from './state';
import { applyUpdatePlan, getPlanSnapshot } from './steps';

export function registerPlanHandlers(): void {
  handle(plan.get, getPlanSnapshot);
  handle(plan.update, (conversationId, update) => {
    const snapshot = applyUpdatePlan(required(conversationId), update ?? {});
    emitChatEvent(plan.onUpdated, { conversationId, snapshot });
    return snapshot;
  });
  handle(plan.listAllState, getAllPlanGoalState);
  handle(plan.clearConversationState, (id) => {
    clearConversationState(required(id));
    announceCleared(id);
  });
  handle(plan.clearAllState, () => {
    for (const id of clearAllState()) announceCleared(id);
  });
  // `actor` comes after the spread, so a request can't name another one: what arrives on this
  // channel acts with the user's authority, which includes abort and clear.
  handle(plan.goalTransition, (id, request) =>
    transitionGoal(required(id), { ...request, goalId: requiredText(request?.goalId, 'goalId'), actor: 'user' }),
  );
  handle(plan.isModeActive, (id) => isPlanModeActive(required(id)));
  handle(plan.enterMode, (id) => switchMode(required(id), true));
  handle(plan.exitMode, (id) => switchMode(required(id), false));
}

function announceCleared(conversationId: string): void {
  // State under `GLOBAL_KEY` belongs to no conversation, so there is no chat to tell.
  if (conversationId !== GLOBAL_KEY)
    emitChatEvent(plan.onUpdated, { conversationId, snapshot: getPlanSnapshot(conversationId) });
}

function switchMode(conversationId: string, active: boolean): boolean {
  const exists = setPlanModeActive(conversationId, active);
  if (exists) emitChatEvent(plan.onModeChanged, { conversationId, active });
  return exists;
}

function required(conversationId: string): string {
  return requiredText(conversationId, 'conversationId');
}
