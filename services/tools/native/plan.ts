import { type PlanUpdate, plan } from '#bridge';
import { nativeTool } from '#services/base';
import { applyUpdatePlan, emitChatEvent, setPlanModeActive } from '#services/conversations';
import { objectSchema } from './schema';

const MODE_SWITCH = { inputSchema: objectSchema({}), risks: [], requiresApproval: false, transcriptHidden: true };

export const enterPlanModeTool = nativeTool(
  {
    name: 'enter_plan_mode',
    title: 'Plan mode: enter',
    description:
      'Enter plan mode for the current conversation. While it is active, the dispatcher refuses every tool that mutates the workspace, outside systems or persistent state; only read-only tools run. Use it when the user wants you to think and plan before you change anything. You can leave it with exit_plan_mode, and the user with the button on the banner.',
    ...MODE_SWITCH,
  },
  (_, { conversationId = '' }) => {
    switchPlanMode(conversationId, true);
    return 'Plan mode is on. Mutating tools (apply_patch, shell_command, destructive MCP) are blocked until exit_plan_mode is called.';
  },
);

export const exitPlanModeTool = nativeTool(
  {
    name: 'exit_plan_mode',
    title: 'Plan mode: exit',
    description:
      'Leave plan mode. Mutating tools (apply_patch, shell_command, destructive MCP tools) are allowed again. Use it once the plan is agreed and the work is to begin.',
    ...MODE_SWITCH,
  },
  (_, { conversationId = '' }) => {
    switchPlanMode(conversationId, false);
    return 'Plan mode is off. Mutating tools are allowed again.';
  },
);

const STEP = objectSchema(
  {
    id: { type: 'string', description: 'A stable id. Needed to update an existing step.' },
    text: { type: 'string', description: 'The label of the step.' },
    status: { type: 'string', enum: ['pending', 'in_progress', 'done'] },
  },
  ['text'],
);

export const updatePlanTool = nativeTool<PlanUpdate>(
  {
    name: 'update_plan',
    title: 'Update plan',
    description:
      "Set or amend the conversation's plan. Each step has a text label and a status (pending, in_progress, done). With replace true the plan is wiped and replaced. Otherwise steps with matching ids update existing steps, and steps without an id or with a new one are appended. Returns a JSON snapshot of the plan.",
    inputSchema: objectSchema(
      {
        steps: { type: 'array', items: STEP, description: 'The steps to merge, or to replace the plan with.' },
        replace: { type: 'boolean', description: 'When true, the plan becomes exactly these steps. Default false.' },
      },
      ['steps'],
    ),
    risks: ['write'],
    requiresApproval: false,
  },
  (update, { conversationId }) => JSON.stringify(applyUpdatePlan(conversationId, update), null, 2),
);

function switchPlanMode(conversationId: string, active: boolean): void {
  setPlanModeActive(conversationId, active);
  emitChatEvent(plan.onModeChanged, { conversationId, active });
}
