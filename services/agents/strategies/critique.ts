/*
 * Drafts an answer, has it criticised and revises it until the critic approves, the iteration cap
 * is reached or the budget ends. All completions use the active model and share one budget through
 * runStrategy. Each prompt stands alone, so task and draft are sent again every time.
 */
import type { Fields } from '#bridge';
import { asPositiveInt, nativeTool } from '#services/base';
import { objectSchema } from '#services/tools';
import type { Budget } from './budget';
import { type Findings, requireModel, requireOrchestration, requireText, runStrategy } from './call';

const TOOL_NAME = 'agent_critique';
const DEFAULT_ITERATIONS = 3;
const MAX_ITERATIONS = 6;

const DRAFT_REQUEST = 'Complete this task as well as you can:';
const CRITIQUE_REQUEST =
  'You are an adversarial critic. Try to find real flaws in the draft answer below for the task. Reply with "SHIP" on the first line if it is genuinely good enough, otherwise "REVISE" followed by the specific problems to fix.';
const REVISION_REQUEST = "Revise the draft to fix the critic's problems. Return only the improved answer.";

export const agentCritiqueTool = nativeTool<Fields>(
  {
    name: TOOL_NAME,
    title: 'Generator + adversarial critic',
    description:
      'Draft an answer, have an adversarial critic try to break it, revise, and repeat to a hard iteration cap. Use when a first pass is likely flawed and a skeptical second pass improves it. The critic is read-only by construction (it runs with no tools). Budgeted; iterations bounded by the Orchestration settings. Only available when Orchestration is enabled.',
    inputSchema: objectSchema(
      {
        task: { type: 'string', description: 'The task to draft and refine.' },
        maxIterations: {
          type: 'integer',
          description: 'Max generate→critique→revise cycles. Defaults to 3, capped internally.',
        },
      },
      ['task'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
  },
  (args, context) => {
    requireOrchestration(TOOL_NAME);
    const model = requireModel(TOOL_NAME, context);
    const task = requireText(TOOL_NAME, args, 'task');
    // With no usable number the cap is 3; a request for 10 becomes 6.
    const cap = Math.min(asPositiveInt(args.maxIterations) ?? DEFAULT_ITERATIONS, MAX_ITERATIONS);
    const work = (budget: Budget) => runCritic(task, model, cap, budget);
    return runStrategy({ toolName: TOOL_NAME, name: 'critic', label: TOOL_NAME, work }, context);
  },
);

/** When the budget ends, the newest draft stands, with the last verdict given. */
async function runCritic(task: string, model: string, cap: number, budget: Budget): Promise<Findings> {
  // Undefined means that the budget gave no completion, which the loop must tell apart from an
  // empty reply.
  const ask = async (...parts: string[]) => (await budget.ask(parts.join('\n\n'), model))?.output;
  // If the budget ends during the first draft, the critique gets no completion either, and the
  // report shows 0 iterations, "revise" and an empty output.
  let draft = (await ask(DRAFT_REQUEST, task)) ?? '';
  let iterations = 0;
  let finalVerdict = 'revise';
  while (true) {
    const material = [`Task:\n${task}`, `Draft:\n${draft}`];
    const critique = await ask(CRITIQUE_REQUEST, ...material);
    if (critique === undefined) break;
    const { verdict, notes } = parseCritique(critique);
    finalVerdict = verdict;
    // Counts verdicts, not revisions. A cap of 3 allows one draft, three critiques and two
    // revisions, six completions at most; the last critique is not followed by a revision.
    if (++iterations >= cap || verdict === 'ship') break;
    // A revision lost to the budget keeps the old draft, and the next critique then ends the loop.
    draft = (await ask(REVISION_REQUEST, ...material, `Problems to fix:\n${notes}`)) ?? draft;
  }
  return { report: { iterations, finalVerdict, finalOutput: draft } };
}

/**
 * Only the first word decides, and anything but "ship" means revise, even an empty reply. "REVISE:
 * add units" leaves the notes "add units"; a bare "REVISE" would leave nothing, so the whole reply
 * is used.
 */
function parseCritique(reply: string): { verdict: 'ship' | 'revise'; notes: string } {
  const text = reply.trim();
  return {
    verdict: /^ship\b/i.test(text) ? 'ship' : 'revise',
    notes: text.replace(/^(ship|revise)\b[:.\s-]*/i, '') || text,
  };
}
