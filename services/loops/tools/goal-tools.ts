/*
 * Connects goals of the current conversation with loops and automations, either by creating a loop
 * for a goal or by binding an existing automation to one. Both tools take the conversation from
 * the context of the call, clean the ids, bring the numbers into one form and hand over to the
 * binding functions. Their answers go back as JSON text. A bad argument throws before a binding
 * function is called, so it leaves nothing half done.
 */
import type { LoopMode } from '#bridge';
import { type NativeTool, nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import { bindAutomationToGoal, createGoalOwnedLoop } from '../goals/binding';
import { LOOP_MODES, type LoopCeilings } from '../store/loops';

/**
 * Null and a missing value mean the same to these tools, since `count` turns undefined into null.
 */
type Count = number | null;

interface BindingArgs {
  goal_id: string;
  max_iterations?: Count;
  max_wallclock_ms?: Count;
  token_budget?: Count;
}

interface LoopArgs extends BindingArgs {
  mode: LoopMode;
  instruction?: string | null;
  model?: string | null;
  interval_seconds?: Count;
  tasks?: string[];
}

/**
 * Spread into each numeric property, which then adds its own description. Zero is a valid value
 * and differs from null.
 */
const COUNT = { type: ['integer', 'null'], minimum: 0 };
const GOAL_ID = { type: 'string', description: 'A goal of this conversation.' };
const CEILINGS = {
  max_iterations: { ...COUNT, description: 'A ceiling on iterations.' },
  max_wallclock_ms: { ...COUNT, description: 'A ceiling on the milliseconds spent in iterations.' },
  token_budget: { ...COUNT, description: 'A ceiling on estimated tokens.' },
};

export const goalLoopTools: NativeTool[] = [
  nativeTool<LoopArgs>(
    {
      name: 'goal_bind_loop',
      title: 'Bind loop to goal',
      description:
        'Create one governed recurring loop that is owned by an existing goal of this conversation. The global loop policy stays the outer gate: the ceilings that you supply can only tighten it.',
      inputSchema: objectSchema(
        {
          goal_id: GOAL_ID,
          mode: { type: 'string', enum: LOOP_MODES },
          instruction: { type: ['string', 'null'], description: "Heads every prompt. Default: the goal's own text." },
          model: { type: ['string', 'null'], description: "Default: this conversation's model." },
          interval_seconds: { ...COUNT, description: 'The time between two iterations.' },
          tasks: { type: 'array', items: { type: 'string' }, description: "The backlog. Default: the goal's title." },
          ...CEILINGS,
        },
        ['goal_id', 'mode'],
      ),
      risks: ['write', 'network'],
      requiresApproval: true,
      lazy: true,
    },
    (args, { conversationId }) => {
      // The conversation is not an argument, so the model cannot name a different one; outside a
      // conversation there is nothing to bind to.
      if (!conversationId) throw new Error('goal_bind_loop requires an active conversation.');
      const { mode, instruction, model, tasks } = args;
      const goalId = id(args.goal_id, 'goal_id');
      const intervalSeconds = count(args.interval_seconds, 'interval_seconds');
      // `instruction`, `model` and `tasks` are passed as they came, undefined included. The
      // defaults that the schema describes are not filled in here.
      const loop = { mode, instruction, model, tasks, intervalSeconds, ...ceilings(args) };
      return JSON.stringify(createGoalOwnedLoop({ conversationId, goalId, ...loop }));
    },
  ),
  nativeTool<BindingArgs & { automation_id: string }>(
    {
      name: 'automation_bind_goal',
      title: 'Bind automation to goal',
      description:
        'Bind an existing automation to a goal-owned loop of this conversation. Later trigger runs wake that loop through its normal controller, instead of starting a second way of running.',
      inputSchema: objectSchema(
        { automation_id: { type: 'string', description: 'The automation to bind.' }, goal_id: GOAL_ID, ...CEILINGS },
        ['automation_id', 'goal_id'],
      ),
      risks: ['write'],
      requiresApproval: true,
      lazy: true,
    },
    (args, { conversationId }) => {
      if (!conversationId) throw new Error('automation_bind_goal requires an active conversation.');
      // Both ids are checked and trimmed before the binding starts, and an error names the field
      // at fault.
      const ids = { automationId: id(args.automation_id, 'automation_id'), goalId: id(args.goal_id, 'goal_id') };
      return JSON.stringify(bindAutomationToGoal({ conversationId, ...ids, ...ceilings(args) }));
    },
  ),
];

/**
 * Always sets all three keys. With only `max_iterations: 5` given, the result is `maxIterations:
 * 5` and null for the other two.
 */
function ceilings(args: BindingArgs): LoopCeilings {
  return {
    maxIterations: count(args.max_iterations, 'max_iterations'),
    maxWallclockMs: count(args.max_wallclock_ms, 'max_wallclock_ms'),
    tokenBudget: count(args.token_budget, 'token_budget'),
  };
}

/**
 * Checks the form alone: " g1 " becomes "g1" and blank text throws. Whether such a goal or
 * automation exists is not looked up here.
 */
function id(value: string, field: string): string {
  if (!value.trim()) throw new Error(`goal loop bridge: "${field}" must be a non-empty string.`);
  return value.trim();
}

function count(value: Count | undefined, field: string): Count {
  // The first test lets null, undefined and 0 through, and -1 throws. `??` then keeps the 0, where
  // `||` would turn it into null.
  if (value && value < 0) throw new Error(`goal loop bridge: "${field}" must be a non-negative integer or null.`);
  return value ?? null;
}
