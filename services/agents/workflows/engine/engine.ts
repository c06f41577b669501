// Runs a workflow from its start to its end. The script has a thread of its own, which an abort terminates: it can
// neither hold up the back end nor do anything after Stop.

import { randomUUID } from 'node:crypto';
import { setMaxListeners } from 'node:events';
import { availableParallelism } from 'node:os';
import type { InlineWorkflowInput, WorkflowMeta } from '#bridge';
import { asString, clampInteger, errorMessage, fieldsOf, isRecord, MAX_TIMER_MS } from '#services/base';
import { runScript } from '#services/tools';
import { type ModelTier, makeBudgetTracker } from '../script/budget';
import { hashOpts, journalPathFor, readAgentRecords } from '../script/journal';
import { type ParsedWorkflowScript, parseWorkflowScript } from '../script/parse';
import { WORKFLOW_GLOBALS } from './globals';
import { operationsOf } from './operations';
import { journal, type Run, report, WorkflowAbortError, type WorkflowDeps } from './run';
import { makeSemaphore } from './semaphore';

/**
 * Nested runs are started without a timeout and so get this one, counted from their own start. An
 * abort of the parent still ends them sooner.
 */
const WORKFLOW_DEFAULT_TIMEOUT_MS = 30 * 60_000;
/** Each nested run takes a thread, so those beyond this number wait their turn. */
const MAX_CHILDREN_AT_ONCE = 16;

export interface WorkflowRunInput extends InlineWorkflowInput {
  runId?: string;
  signal?: AbortSignal;
  /** Without it the run keeps no journal, and cannot resume one. */
  journalDir?: string;
  /**
   * Looked up in the same `journalDir`. Unless `runId` says otherwise, the new run has an id and a
   * journal of its own.
   */
  resumeFromRunId?: string;
}

interface WorkflowRunResult {
  runId: string;
  meta: WorkflowMeta;
  output: unknown;
  durationMs: number;
  /**
   * Includes steps that failed, steps reused from an earlier run and the steps of nested runs, but
   * not refused calls.
   */
  agentCount: number;
  budget: { total: number | null; spent: number; remaining: number; byTier: Record<ModelTier, number> };
}

export interface WorkflowRunHandle {
  runId: string;
  abort(): void;
  /** Resolves once the first event is out: "started", or "errored" for a script that cannot start. */
  announced: Promise<unknown>;
  promise: Promise<WorkflowRunResult>;
}

/** Never throws. Every failure is an "errored" event, and then the rejection of the promise. */
export function runWorkflow(input: WorkflowRunInput, deps: WorkflowDeps, parent?: Run): WorkflowRunHandle {
  // The caller's abort, the timeout and the end of the run all fire this one signal. Only the
  // first reason counts, so the abort on release cannot replace a timeout's message.
  const controller = new AbortController();
  // Every question and every nested run listens.
  setMaxListeners(0, controller.signal);
  const abort = () => controller.abort(new WorkflowAbortError());
  // A signal that has already fired does not call listeners added later, so this case needs its
  // own check.
  if (input.signal?.aborted) abort();
  input.signal?.addEventListener('abort', abort);
  const timeoutMs = clampInteger(input.timeoutMs, WORKFLOW_DEFAULT_TIMEOUT_MS, 1, MAX_TIMER_MS);
  const timeOut = () => controller.abort(new WorkflowAbortError(`workflow timed out after ${timeoutMs} ms`));
  const timer = setTimeout(timeOut, timeoutMs);

  const run = createRun(input, deps, controller.signal, parent);
  const begun = begin(run, input);
  const promise = runToEnd(run, input, begun, () => {
    clearTimeout(timer);
    input.signal?.removeEventListener('abort', abort);
    abort();
  });
  // A failed start is reported by `runToEnd`, so `announced` then waits for `promise` to settle.
  // It swallows that rejection, which callers get from `promise` itself.
  return { runId: run.id, abort, announced: begun.catch(() => promise.catch(() => {})), promise };
}

/**
 * A nested run shares its parent's step slots, so the parent's cap holds for both together.
 * Budget, count and step numbers are its own.
 */
function createRun(input: WorkflowRunInput, deps: WorkflowDeps, signal: AbortSignal, parent?: Run): Run {
  const { runId: id = randomUUID(), journalDir, budgetTotal, concurrencyCap } = input;
  return {
    id,
    deps,
    parent,
    signal,
    stepSlots: parent?.stepSlots ?? makeSemaphore(clampInteger(concurrencyCap, defaultConcurrencyCap(), 1, Infinity)),
    childSlots: makeSemaphore(MAX_CHILDREN_AT_ONCE),
    budget: makeBudgetTracker(typeof budgetTotal === 'number' ? budgetTotal : null),
    agentCount: 0,
    nextSeq: 0,
    journalPath: journalDir && journalPathFor(id, journalDir),
    reusable: [],
  };
}

/**
 * The script is parsed first, so one that cannot be parsed gets neither a "meta" record nor a
 * "started" event.
 */
async function begin(run: Run, input: WorkflowRunInput): Promise<ParsedWorkflowScript> {
  const { script, args, journalDir, resumeFromRunId } = input;
  const parsed = await parseWorkflowScript(script);
  if (journalDir && resumeFromRunId) run.reusable = readAgentRecords(journalPathFor(resumeFromRunId, journalDir));
  const metaName = parsed.meta.name;
  journal(run, { type: 'meta', runId: run.id, metaName, argsHash: hashOpts(args), startedAt: Date.now() });
  report(run, { kind: 'started', label: metaName });
  return parsed;
}

/** `release` ends the steps, questions and timers that the script did not wait for. */
async function runToEnd(
  run: Run,
  { args }: WorkflowRunInput,
  begun: Promise<ParsedWorkflowScript>,
  release: () => void,
): Promise<WorkflowRunResult> {
  // Taken before `begun` is awaited, so the duration includes the parsing.
  const startedAt = Date.now();
  try {
    const { meta, body } = await begun;
    // The line break after the body keeps a comment on its last line from swallowing the closing
    // brackets. The script gets no time limit here because the run's own timer aborts it through
    // the signal.
    const output = await runScript({
      name: `workflow:${meta.name}`,
      setup: WORKFLOW_GLOBALS,
      input: { meta, args, budgetTotal: run.budget.total },
      source: `(async () => {${body}\n})()`,
      functions: { ...operationsOf(run), workflow: (call) => runNested(run, call) },
      timeoutMs: Number.POSITIVE_INFINITY,
      signal: run.signal,
    });
    const durationMs = Date.now() - startedAt;
    report(run, { kind: 'finished', durationMs, finalResult: output });
    closeJournal(run, 'finished', JSON.stringify(output));
    const { total, spent, remaining, byTier } = run.budget;
    const budget = { total, spent: spent(), remaining: remaining(), byTier: byTier() };
    return { runId: run.id, meta, output, durationMs, agentCount: run.agentCount, budget };
  } catch (thrown) {
    // After an abort, what was thrown may only tell that the thread was stopped. The signal's
    // reason says why, for example "workflow timed out after 200 ms".
    const error = run.signal.aborted ? run.signal.reason : thrown;
    report(run, { kind: 'errored', error: errorMessage(error) });
    closeJournal(run, run.signal.aborted ? 'aborted' : 'errored', errorMessage(error));
    throw error;
  } finally {
    // This fires the signal, so it must come after the check of `aborted` above. Done earlier, it
    // would make an ordinary failure look like an abort.
    release();
  }
}

/**
 * A failure to write is only logged, so that it cannot change the outcome of a run that is already
 * over.
 */
function closeJournal(run: Run, type: 'finished' | 'errored' | 'aborted', payload?: string): void {
  try {
    journal(run, { type, finishedAt: Date.now(), agentCount: run.agentCount, payload });
  } catch (error) {
    const ending = type === 'finished' ? 'finish' : 'failure';
    console.error(`[workflow-runner] journal ${ending} append failed (continuing):`, error);
  }
}

/**
 * The script is loaded before a slot is taken, so an unknown name fails without waiting in the
 * queue.
 */
async function runNested(parent: Run, call: unknown): Promise<unknown> {
  if (parent.parent) throw new Error('workflow(): nesting is one level only');
  const { reference, args } = fieldsOf(call);
  // `{ scriptPath: 'a.js' }` is looked up as "scriptPath:a.js", and a plain string as the name it
  // is.
  const scriptPath = isRecord(reference) && asString(reference.scriptPath);
  const name = scriptPath ? `scriptPath:${scriptPath}` : asString(reference);
  if (!name) throw new Error('workflow(): name or {scriptPath} required');
  const script = await parent.deps.loadNamedWorkflow(name);

  // These slots are separate from the step slots. A child holds its slot while its steps wait for
  // theirs; with one shared slot, it would wait for itself for ever.
  return parent.childSlots(async () => {
    const { signal, budget, deps } = parent;
    // The parent may have been aborted while this call stood in the queue.
    signal.throwIfAborted();
    // Read once the slot is held, so that it allows for what other children have spent meanwhile.
    // Null must stay null, since it means that there is no limit.
    const budgetTotal = budget.total === null ? null : budget.remaining();
    return (await runWorkflow({ script, args, signal, budgetTotal }, deps, parent).promise).output;
  });
}

function defaultConcurrencyCap(): number {
  // 8 processors give 6, 32 give 16, and 1 or 2 still give 1.
  return Math.min(Math.max(1, availableParallelism() - 2), 16);
}
