/*
 * Puts one question, with an optional excerpt, to the configured advisor model in a single
 * budgeted completion. The settings and the question are checked before anything is recorded.
 * Without an advisor model the attempt is recorded and a fixed text comes back; otherwise
 * runStrategy runs, charges and awaits the work.
 */
import type { Fields } from '#bridge';
import { nativeTool, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { governFork } from '../identities/governance';
import type { Budget } from './budget';
import { type Findings, requireOrchestration, requireText, runStrategy } from './call';

const TOOL_NAME = 'agent_advisor';
const NO_ADVISOR =
  'No advisor model is configured. Set one in Settings → Orchestration to enable advisor escalation, then answer from your own reasoning for now.';

export const agentAdvisorTool = nativeTool<Fields>(
  {
    name: TOOL_NAME,
    title: 'Advisor escalation',
    description:
      'When you are stuck, escalate ONE specific question plus a short context excerpt to a more capable advisor model configured in Settings → Orchestration. Returns the advisor’s answer. Use sparingly, for the one insight you are missing — not for routine work. Only available when Orchestration is enabled and an advisor model is set.',
    inputSchema: objectSchema(
      {
        question: { type: 'string', description: 'The specific question you are stuck on.' },
        context: { type: 'string', description: 'A short excerpt of what you have tried / the relevant state.' },
      },
      ['question'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
  },
  (args, context) => {
    const { advisorModel } = requireOrchestration(TOOL_NAME);
    // A missing or blank question throws here, so it leaves no ledger entry even when no advisor
    // is set.
    const prompt = buildAdvisorPrompt(requireText(TOOL_NAME, args, 'question'), trimmedText(args.context));
    const label = `${TOOL_NAME} → ${advisorModel || '(unset)'}`;
    if (!advisorModel) {
      // The ledger shows the user that a model wanted an advisor.
      governFork({ conversationId: context.conversationId ?? null, agentType: TOOL_NAME, label });
      // An ordinary answer rather than an error, so the calling model can carry on by itself.
      return NO_ADVISOR;
    }
    const work = (budget: Budget) => runAdvisor(prompt, advisorModel, budget);
    return runStrategy({ toolName: TOOL_NAME, name: 'advisor', label, work }, context);
  },
);

async function runAdvisor(prompt: string, advisorModel: string, budget: Budget): Promise<Findings> {
  // A null step, from a breached budget or a time limit, becomes a null answer with 0 tokens. The
  // report is still delivered, and runStrategy adds the reason for the breach. Errors of the
  // provider are not caught here.
  const { output: answer = null, tokensEst = 0 } = (await budget.ask(prompt, advisorModel)) ?? {};
  return { report: { advisorModel, answer, tokensEst }, lateReport: { advisorModel, configured: true, answer } };
}

/**
 * An empty excerpt drops the whole Context section instead of leaving a bare heading.
 */
function buildAdvisorPrompt(question: string, excerpt: string): string {
  return [
    'A less-capable agent is stuck and is escalating to you for help. Give a direct, actionable answer to its question — the specific insight or approach it is missing.',
    `Question:\n${question}`,
    ...(excerpt ? [`Context:\n${excerpt}`] : []),
  ].join('\n\n');
}
