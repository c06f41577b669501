// One call of `agent` in a script: a sub-agent's answer, or the one that the resumed run got for the same call.

import { asString, errorMessage, fieldsOf, isRecord, parseJson, sha256Hex } from '#services/base';
import { type ForkAgentOptions, forkAgent } from '../../subagents/fork';
import { resolveModelId, tierOfModel } from '../script/budget';
import { type AgentRecord, hashOpts } from '../script/journal';
import { journal, type Run, report } from './run';

/**
 * Checked for a run and for its parent. At a count of 999 a call is still admitted; at 1000 it is
 * refused.
 */
const WORKFLOW_TOTAL_AGENT_CAP = 1000;

class WorkflowAgentCapError extends Error {
  override name = 'WorkflowAgentCapError';
  constructor() {
    super(`workflow: total-agent cap (${WORKFLOW_TOTAL_AGENT_CAP}) reached`);
  }
}

class WorkflowBudgetError extends Error {
  override name = 'WorkflowBudgetError';
  /**
   * Takes the run whose budget is used up, which may be the parent of the one that called, so the
   * figures are that run's.
   */
  constructor({ budget }: Run) {
    super(`workflow: token budget exhausted (spent ${budget.spent()} of ${budget.total})`);
  }
}

interface Step {
  /** What its events and its record say of it. */
  names: Pick<AgentRecord, 'agentType' | 'label' | 'phase'>;
  /** What a resumed run recognises it by. */
  marks: Pick<AgentRecord, 'seq' | 'promptHash' | 'optsHash'>;
  fork: ForkAgentOptions & { modelId: string };
}

/**
 * Nothing is awaited before the slot, so calls get their numbers in the order in which the script
 * makes them, even inside `parallel`. Reuse depends on that order being the same in the resumed
 * run.
 */
export async function runAgentStep(run: Run, prompt: unknown, options: unknown): Promise<unknown> {
  admit(run);
  const step = describeStep(run, prompt, options);
  const { seq, promptHash, optsHash } = step.marks;
  // Found by its place in the list, not by the `seq` in the record. A step that failed has no
  // record, so those after it stand one place too early and do not match.
  const earlier = run.reusable[seq];
  if (earlier?.promptHash === promptHash && earlier.optsHash === optsHash) return reuse(run, step, earlier);
  // Later steps may build on an answer that is now different, so from here on all are asked anew.
  run.reusable = [];
  // Cap and budget were checked on admission and are not checked again once the slot is free.
  return run.stepSlots(() => askAgent(run, step));
}

/** A call that is refused is not counted. */
function admit(run: Run): void {
  // All payers are checked before one is counted. Otherwise a refusal by the parent would leave
  // the child's count one too high.
  for (const payer of payersOf(run)) {
    if (payer.agentCount >= WORKFLOW_TOTAL_AGENT_CAP) throw new WorkflowAgentCapError();
    if (payer.budget.remaining() === 0) throw new WorkflowBudgetError(payer);
  }
  for (const payer of payersOf(run)) payer.agentCount++;
}

function describeStep(run: Run, prompt: unknown, given: unknown): Step {
  // Taken before the prompt is checked, so a call with a bad prompt uses up a number too.
  const seq = run.nextSeq++;
  if (typeof prompt !== 'string') throw new Error('agent(prompt): prompt must be a string');
  const options = fieldsOf(given);
  const agentType = asString(options.agentType) ?? 'general';
  const label = asString(options.label) ?? agentType;
  const names = { agentType, label, phase: asString(options.phase) ?? run.phase };
  const model = asString(options.model);
  const schema = isRecord(options.schema) ? options.schema : undefined;
  const isolation = options.isolation === 'worktree' ? 'worktree' : undefined;
  const timeoutMs = typeof options.timeoutMs === 'number' ? options.timeoutMs : undefined;
  const modelId = resolveModelId(model, run.deps.forkDeps.defaultModel);
  // The hash covers label and phase, so changing either means asking again. It holds the model as
  // the script names it, not the resolved id, and leaves out the timeout: a new default model or
  // another timeout does not prevent reuse.
  return {
    names,
    marks: { seq, promptHash: sha256Hex(prompt), optsHash: hashOpts({ ...names, schema, model, isolation }) },
    fork: { prompt, agentType, label, schema, modelId, isolation, timeoutMs, signal: run.signal },
  };
}

/**
 * The record is copied into the new journal under this run's marks, so that this run can be
 * resumed in turn. Its tokens are charged again, though nothing is asked.
 */
function reuse(run: Run, step: Step, earlier: AgentRecord): unknown {
  complete(run, step, { ...earlier, ...step.marks, ...step.names }, { durationMs: 0, message: 'cached' });
  const output = parseJson(earlier.resultJson);
  // Compared with undefined because null is a valid answer; `??` would turn it into the text
  // "null".
  return output === undefined ? earlier.resultJson : output;
}

async function askAgent(run: Run, step: Step): Promise<unknown> {
  // An abort may have come while the step waited for its slot. It then ends without a "start" or
  // "finish" event.
  run.signal.throwIfAborted();
  const { names, marks, fork } = step;
  const startedAt = Date.now();
  report(run, { kind: 'agent:start', ...names });
  try {
    const { runId, output, rawOutput, tokensUsedEstimate } = await forkAgent(fork, run.deps.forkDeps).promise;
    // Nothing may follow the last line of the journal.
    run.signal.throwIfAborted();
    const finishedAt = Date.now();
    const result = { resultJson: JSON.stringify(output), rawOutput, tokensUsedEstimate };
    const record: AgentRecord = { type: 'agent', ...marks, ...names, startedAt, finishedAt, ...result };
    complete(run, step, record, { durationMs: finishedAt - startedAt, agentRunId: runId });
    return output;
  } catch (error) {
    // A failed step is neither journalled nor charged, and the script gets the error.
    const status = run.signal.aborted ? 'aborted' : 'error';
    const durationMs = Date.now() - startedAt;
    report(run, { kind: 'agent:finish', ...names, status, durationMs, error: errorMessage(error) });
    throw error;
  }
}

function complete(
  run: Run,
  { names, fork }: Step,
  record: AgentRecord,
  details: { durationMs: number; agentRunId?: string; message?: 'cached' },
): void {
  // The spend is booked before the events go out, so the totals in "tokens" already include this
  // step.
  const spend = { tier: tierOfModel(fork.modelId), tokensUsedEstimate: record.tokensUsedEstimate };
  for (const { budget } of payersOf(run)) budget.record(fork.modelId, spend.tokensUsedEstimate);
  journal(run, record);
  report(run, { kind: 'agent:finish', ...names, status: 'done', ...spend, ...details });
  report(run, { kind: 'tokens', ...spend, budgetByTier: run.budget.byTier() });
}

/**
 * Two entries are enough, as a nested run cannot start another.
 */
function payersOf(run: Run): Run[] {
  return run.parent ? [run, run.parent] : [run];
}
