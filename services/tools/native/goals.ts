import type { GoalAction, GoalEdit, GoalStatus } from '#bridge';
import { nativeTool } from '#services/base';
import { createGoal, getGoal, listGoals, transitionGoal, updateGoal } from '#services/conversations';
import { objectSchema } from './schema';

interface GoalArgs {
  title?: string;
  description?: string;
  due_date?: string;
  token_budget?: number | null;
  time_budget_ms?: number | null;
}

interface UpdateGoalArgs extends GoalArgs {
  goal_id: string;
  action?: GoalAction;
  status?: GoalStatus;
  blocker?: string;
  completion?: string;
  reason?: string;
  tokens_used?: number;
  elapsed_ms?: number;
}

const GOAL_TEXTS = {
  title: { type: 'string', description: 'A short title.' },
  description: { type: 'string', description: 'A longer description.' },
  due_date: { type: 'string', description: 'The due date, as an ISO date.' },
};

export const getGoalTool = nativeTool<{ goal_id?: string }>(
  {
    name: 'get_goal',
    title: 'Get goal',
    description:
      'Return one goal when goal_id is given, else all goals of the conversation, as JSON. An unknown id gives null.',
    inputSchema: objectSchema({ goal_id: { type: 'string', description: 'The goal to read. Omit it for all goals.' } }),
    risks: ['read'],
    requiresApproval: false,
    parallelizable: true,
  },
  ({ goal_id }, { conversationId }) => toJson(goal_id ? getGoal(conversationId, goal_id) : listGoals(conversationId)),
);

export const createGoalTool = nativeTool<GoalArgs & { title: string }>(
  {
    name: 'create_goal',
    title: 'Create goal',
    description:
      'Create a goal and return it as JSON, with its generated id and timestamps. Its status starts at "open".',
    inputSchema: objectSchema(
      {
        ...GOAL_TEXTS,
        token_budget: { type: 'number', description: 'A token ceiling, a whole number of at least 0. Default none.' },
        time_budget_ms: { type: 'number', description: 'A ceiling on elapsed ms, a whole number of at least 0.' },
      },
      ['title'],
    ),
    risks: ['write'],
    requiresApproval: false,
  },
  (args, { conversationId }) => toJson(createGoal(conversationId, { ...toEdit(args), title: args.title })),
);

export const updateGoalTool = nativeTool<UpdateGoalArgs>(
  {
    name: 'update_goal',
    title: 'Update goal',
    description:
      'Edit or advance one goal. You may edit, start, pause, resume, block or complete it, or record usage. Only the user and the system can abort or clear a goal. Title, description, due date and budgets change only with the action "edit".',
    inputSchema: objectSchema(
      {
        goal_id: { type: 'string', description: 'The goal to change.' },
        ...GOAL_TEXTS,
        action: {
          type: 'string',
          enum: ['edit', 'start', 'pause', 'resume', 'block', 'complete', 'record_usage'],
          description: 'The lifecycle operation.',
        },
        status: {
          type: 'string',
          enum: ['open', 'in_progress', 'done'],
          description: 'Legacy status, used only when action is absent.',
        },
        blocker: { type: 'string', description: 'What stands in the way. Required for "block".' },
        completion: { type: 'string', description: 'What was achieved. Required for "complete".' },
        reason: { type: 'string', description: 'A short reason, recorded with the transition.' },
        tokens_used: { type: 'number', description: 'The tokens that "record_usage" adds.' },
        elapsed_ms: { type: 'number', description: 'The milliseconds that "record_usage" adds.' },
        token_budget: { type: ['number', 'null'], description: 'Replaces the token ceiling; null clears it.' },
        time_budget_ms: { type: ['number', 'null'], description: 'Replaces the time ceiling; null clears it.' },
      },
      ['goal_id'],
    ),
    risks: ['write'],
    requiresApproval: false,
  },
  (args, { conversationId }) => {
    const { goal_id: goalId, action, status, blocker, completion, reason } = args;
    if (!goalId) throw new Error('update_goal: "goal_id" is required.');
    const change = { ...toEdit(args), goalId, actor: 'model', completion, reason } as const;
    if (!action) return toJson(updateGoal(conversationId, { ...change, status }));
    const usage = { tokensUsed: args.tokens_used, elapsedMs: args.elapsed_ms };
    return toJson(transitionGoal(conversationId, { ...change, ...usage, action, blocker }));
  },
);

function toEdit({ title, description, due_date, token_budget, time_budget_ms }: GoalArgs): GoalEdit {
  return { title, description, dueDate: due_date, tokenBudget: token_budget, timeBudgetMs: time_budget_ms };
}

function toJson(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
