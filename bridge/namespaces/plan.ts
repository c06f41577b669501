/*
 * Reads and changes a conversation's plan, its goals and its plan mode. Changes go out as
 * requests, and onUpdated and onModeChanged carry the new snapshot or mode to listeners.
 */
import { event, request } from '../declare';
import type { TaskEvent } from '../records/common';
import type { Goal, GoalTransitionRequest, PlanGoalStateEntry, PlanSnapshot, PlanUpdate } from '../records/plans';

/** What comes from the interface is always the user's doing. */
type UserTransition = Omit<GoalTransitionRequest, 'actor'>;

/**
 * UserTransition leaves out actor, so a goalTransition call that writes it in the literal does not
 * compile and the receiving side has to supply it. The answer can be null instead of a goal. get
 * accepts no id, while update requires one.
 */
export const plan = {
  get: request<[conversationId?: string], PlanSnapshot>('plan:get', 1),
  update: request<[conversationId: string, input: PlanUpdate], PlanSnapshot>('plan:update', 2),
  listAllState: request<[], PlanGoalStateEntry[]>('plan:listAllState', 0),
  clearConversationState: request<[conversationId: string], null>('plan:clearConversationState', 1),
  clearAllState: request<[], null>('plan:clearAllState', 0),
  goalTransition: request<[conversationId: string, input: UserTransition], Goal | null>('plan:goalTransition', 2),
  isModeActive: request<[conversationId: string], boolean>('plan:isModeActive', 1),
  /** Both answer whether the task exists. */
  enterMode: request<[conversationId: string], boolean>('plan:enterMode', 1),
  exitMode: request<[conversationId: string], boolean>('plan:exitMode', 1),
  onUpdated: event<TaskEvent & { snapshot: PlanSnapshot }>('plan:updated'),
  onModeChanged: event<TaskEvent & { active: boolean }>('plan:mode-changed'),
};
