/*
 * Asks several models the same task one after another and lets the active model choose the best
 * answer. Failed candidates stay in the report but are kept from the judge, and the judge's choice
 * is matched back by the candidate's index. Candidates and judge spend from one budget; once it is
 * breached, no further completion starts and no winner is named.
 */
import type { Fields } from '#bridge';
import { errorMessage, fieldsOf, listOf, nativeTool, parseJson, trimmedText } from '#services/base';
import { objectSchema } from '#services/tools';
import { outermostBraces } from '../subagents/structured-answer';
import type { Budget, StrategyStep } from './budget';
import { type Findings, requireModel, requireOrchestration, requireText, runStrategy } from './call';

const TOOL_NAME = 'agent_fanout';
const NO_ANSWER: StrategyStep = { output: '', tokensEst: 0, wallMs: 0 };

interface Fanout {
  task: string;
  rubric: string;
  candidateModels: string[];
  judgeModel: string;
}

interface FanoutCandidate extends StrategyStep {
  index: number;
  modelId: string;
  error?: string;
}

interface Judgment {
  winnerIndex: number;
  rationale: string;
}

export const agentFanoutTool = nativeTool<Fields>(
  {
    name: TOOL_NAME,
    title: 'Fan-out + judge',
    description:
      'Generate N candidate answers to a task (optionally each from a different model), then judge them against a rubric and return the winner. Use when the solution space is wide and one attempt is risky — competing candidates plus a judge beat a single pass. Candidates and the judge are budgeted; N is capped by the Orchestration settings. Only available when Orchestration is enabled.',
    inputSchema: objectSchema(
      {
        task: { type: 'string', description: 'The task each candidate answers.' },
        candidateModels: {
          type: 'array',
          items: { type: 'string' },
          description:
            'Model ids for the candidates (diversity comes from different models). Omit to use the active model. Capped by the max-candidates setting.',
        },
        rubric: {
          type: 'string',
          description: 'Optional judging criteria. Defaults to correctness/completeness/clarity.',
        },
      },
      ['task'],
    ),
    risks: ['network', 'read'],
    requiresApproval: false,
  },
  (args, context) => {
    const { maxCandidates } = requireOrchestration(TOOL_NAME);
    const model = requireModel(TOOL_NAME, context);
    const task = requireText(TOOL_NAME, args, 'task');
    // At least 1, so that the default pair is never cut to nothing.
    const cap = Math.max(1, maxCandidates);
    const named = listOf(args.candidateModels).filter((id) => typeof id === 'string');
    // Without named models the active one answers twice, or once if the cap is 1.
    const models = named.length > 0 ? named : [model, model].slice(0, cap);
    // A maximum of 0 or less leaves named models uncapped. With a maximum of 2, three named models
    // become the first two.
    const candidateModels = maxCandidates > 0 ? models.slice(0, cap) : models;
    const fanout = { task, rubric: trimmedText(args.rubric), candidateModels, judgeModel: model };
    const label = `${TOOL_NAME} (${models.length} candidates)`;
    const work = (budget: Budget) => runFanout(fanout, budget);
    return runStrategy({ toolName: TOOL_NAME, name: 'fanout', label, work }, context);
  },
);

async function runFanout(fanout: Fanout, budget: Budget): Promise<Findings> {
  const candidates: FanoutCandidate[] = [];
  // One at a time, so each candidate's spend is known before the next one starts.
  for (const [index, modelId] of fanout.candidateModels.entries()) {
    if (budget.breached) break;
    // The index is the position in candidateModels and survives the filter below, so it must not
    // be used as a position in usable.
    candidates.push({ index, modelId, ...(await runCandidate(fanout.task, modelId, budget)) });
  }
  const usable = candidates.filter(({ output }) => output.trim());
  // A breach by the last candidate also skips the judge, even though its answer arrived.
  const judgment = budget.breached || budget.signal.aborted ? null : await runJudge(fanout, usable, budget);
  // Without a judgment the index compared is undefined, which no candidate has, so winner is null.
  const winner = usable.find(({ index }) => index === judgment?.winnerIndex) ?? null;
  return {
    report: {
      candidates: candidates.map(({ output, ...facts }) => facts),
      judgment,
      winner: winner && { index: winner.index, modelId: winner.modelId, output: winner.output },
    },
    lateReport: { winner },
    fruitless: !winner,
  };
}

/**
 * Turns a thrown error into a candidate without output, so one failing model does not end the
 * others. An abort is caught here too, which is why runFanout looks at the signal itself before
 * judging.
 */
async function runCandidate(task: string, modelId: string, budget: Budget): Promise<StrategyStep & { error?: string }> {
  try {
    return (await budget.ask(task, modelId)) ?? { ...NO_ANSWER, error: budget.breachReason ?? undefined };
  } catch (error) {
    return { ...NO_ANSWER, error: errorMessage(error) };
  }
}

async function runJudge(fanout: Fanout, usable: FanoutCandidate[], budget: Budget): Promise<Judgment | null> {
  const [first] = usable;
  if (!first) return null;
  // A lone candidate wins without a completion being spent on the judge.
  if (usable.length === 1) return { winnerIndex: first.index, rationale: 'only one usable candidate' };
  const step = await budget.ask(buildJudgePrompt(fanout, usable), fanout.judgeModel);
  if (!step) return null;
  const { winnerIndex, rationale } = fieldsOf(parseJson(outermostBraces(step.output)));
  // The index must equal that of a usable candidate, as a number; otherwise the first usable one
  // wins. If 0 and 2 are usable and the judge says 1 or "2", the winner is 0, with the judge's
  // rationale kept.
  return {
    winnerIndex: (usable.find(({ index }) => index === winnerIndex) ?? first).index,
    rationale: trimmedText(rationale) || 'judge output unparseable — defaulted to the first candidate',
  };
}

/**
 * Shows the original indexes, gaps included, because runJudge looks the reply up by them: if
 * candidate 1 failed, the judge sees 0 and 2.
 */
function buildJudgePrompt({ task, rubric }: Fanout, usable: FanoutCandidate[]): string {
  return [
    `You are judging ${usable.length} candidate answers to a task. Pick the single best.`,
    rubric ? `Rubric:\n${rubric}` : 'Judge by correctness, completeness, and clarity.',
    `Task:\n${task}\n`,
    ...usable.map(({ index, modelId, output }) => `--- Candidate index ${index} (model ${modelId}) ---\n${output}\n`),
    'Respond with ONLY a JSON object: {"winnerIndex": <index of the best candidate>, "rationale": "<one sentence why>"}. No prose, no markdown.',
  ].join('\n');
}
