/** Stands in for the conversation id of the plan and goals that belong to no task. */
export const GLOBAL_KEY = '__global__';

export type PlanStepStatus = 'pending' | 'in_progress' | 'done';

export interface PlanStep {
  /** Unique within its plan. */
  id: string;
  text: string;
  status: PlanStepStatus;
}

export interface PlanSnapshot {
  conversationId: string;
  steps: PlanStep[];
  totals: Record<PlanStepStatus | 'total', number>;
}

export interface PlanUpdate {
  /** Without it the steps are merged by id, which keeps whatever the sender has not seen yet. */
  replace?: boolean;
  steps?: Partial<PlanStep>[];
}

export type GoalLifecycleStatus = 'open' | 'active' | 'paused' | 'blocked' | 'completed' | 'aborted';

/** The older, coarser status, which follows from the lifecycle. */
export type GoalStatus = 'open' | 'in_progress' | 'done' | 'abandoned';

export type GoalActor = 'model' | 'user' | 'system';

export type GoalAction =
  'edit' | 'start' | 'pause' | 'resume' | 'block' | 'complete' | 'abort' | 'record_usage' | 'clear';

export interface Goal {
  id: string;
  title: string;
  description?: string;
  /** Free-form. */
  dueDate?: string;
  lifecycleStatus: GoalLifecycleStatus;
  status: GoalStatus;
  lastActor: GoalActor;
  tokenBudget: number | null;
  tokenUsed: number;
  timeBudgetMs: number | null;
  /** Time spent active. It includes the span since `activeSince`, except in a `PlanGoalStateEntry`. */
  elapsedMs: number;
  activeSince: number | null;
  pausedAt: number | null;
  completedAt: number | null;
  abortedAt: number | null;
  blocker: string | null;
  completion: string | null;
  /** The last reason that was given; a change without one keeps it. */
  transitionReason: string | null;
  /** The loop that works on the goal. The loop side enforces the three ceilings below. */
  loopId: string | null;
  loopMaxIterations: number | null;
  loopMaxWallclockMs: number | null;
  loopTokenBudget: number | null;
  createdAt: number;
  updatedAt: number;
}

/** What can be edited. An absent field stays as it is; a null budget means no ceiling. */
export type GoalEdit = Partial<Pick<Goal, 'title' | 'description' | 'dueDate' | 'tokenBudget' | 'timeBudgetMs'>>;

/** The fields of `GoalEdit` count for "edit" alone. */
export interface GoalTransitionRequest extends GoalEdit {
  goalId: string;
  action: GoalAction;
  actor: GoalActor;
  reason?: string;
  /** Required by "block". */
  blocker?: string;
  /** Required by "complete". */
  completion?: string;
  /** What "record_usage" adds. */
  tokensUsed?: number | null;
  elapsedMs?: number | null;
  /** The time of the transition, in place of the store's clock. */
  now?: number;
}

export interface PlanGoalStateEntry {
  conversationId: string;
  planSteps: PlanStep[];
  goals: Goal[];
}
