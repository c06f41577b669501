// Starts one sub-agent and sees it to its end: time-out, worktree, record and notices.

import { randomUUID } from 'node:crypto';
import type { AgentRunEvent } from '#bridge';
import { clampInteger, errorMessage, trimmedText } from '#services/base';
import type { ApiMessage, ChatOnceResult } from '#services/providers';
import { estimateTokens } from '#services/turns';
import { broadcastAgentRunEvent } from '../events/notices';
import { enterWork, isShuttingDown, type StopReason } from '../live-work';
import { type FinishRunInput, finishRun, insertRun } from '../runs/store';
import type { AgentWorktree, AgentWorktreeManager } from '../worktrees/manager';
import { type Answer, type Assignment, holdDialogue } from './dialogue';
import {
  SUBAGENT_MAX_CONTEXT_BYTES,
  SubagentAbortError,
  SubagentContextTooLargeError,
  SubagentSchemaError,
  SubagentTypeNotFoundError,
} from './errors';
import { getSubagentType, resolveAllowedTools, type SubagentType, type ToolSelection } from './types';

export const SUBAGENT_DEFAULT_TIMEOUT_MS = 60_000;
/**
 * Also keeps the delay within the range of `setTimeout`, which would fire almost at once for a
 * value above 2,147,483,647.
 */
const SUBAGENT_MAX_TIMEOUT_MS = 600_000;

export interface ForkAgentOptions extends Assignment {
  agentType: string;
  /** Default: the type's name. */
  label?: string;
  modelId?: string;
  /**
   * Can only narrow what the parent and the type allow.
   */
  allowedTools?: ToolSelection;
  /**
   * Clamped to between 1 ms and the maximum, so 0 means 1 ms and not "no limit".
   */
  timeoutMs?: number;
  isolation?: 'worktree';
  /**
   * Ends the run just as the handle's own `abort` does; whichever fires first counts.
   */
  signal?: AbortSignal;
  parentConvId?: string | null;
  parentRunId?: string | null;
  identityId?: string | null;
  /** Nobody waits for the run, so its end leaves a notice for its task. */
  runInBackground?: boolean;
}

export interface ForkRunnerInput {
  messages: ApiMessage[];
  modelId: string;
  signal: AbortSignal;
  runId: string;
  agentType: string;
  allowedTools: string[];
  /**
   * Set only for a run with worktree isolation.
   */
  worktreePath?: string;
}

export interface ForkAgentDeps {
  /** Makes one completion, and gives up when the signal fires. */
  runner(input: ForkRunnerInput): Promise<ChatOnceResult>;
  defaultModel: string;
  /** Default: the built-in types. */
  loadType?(name: string): SubagentType | undefined;
  parentTools?: string[];
  worktreeManager?: AgentWorktreeManager;
}

export interface ForkAgentResult extends Answer {
  runId: string;
  agentType: string;
  label: string;
  elapsedMs: number;
  /** Of the reply alone. */
  tokensUsedEstimate: number;
}

interface ForkAgentHandle {
  runId: string;
  abort(reason: StopReason): void;
  promise: Promise<ForkAgentResult>;
}

interface Run {
  /** What every notice of the run says. */
  facts: Omit<AgentRunEvent, 'status'>;
  type: SubagentType;
  options: ForkAgentOptions;
  deps: ForkAgentDeps;
  controller: AbortController;
  /**
   * Filled in while the run is under way, so that `end` can finalize it even when the answer
   * fails.
   */
  worktree?: AgentWorktree;
}

/** Throws only during a quit. Every other failure arrives through the promise; a refused fork leaves no record. */
export function forkAgent(options: ForkAgentOptions, deps: ForkAgentDeps): ForkAgentHandle {
  if (isShuttingDown()) throw new Error('subagent: application is shutting down');
  const runId = randomUUID();
  let type: SubagentType;
  try {
    // Validation precedes the record and the first announcement, which is why a refused fork
    // leaves neither.
    type = validateFork(options, deps);
  } catch (error) {
    // The caller gets the usual handle; its `abort` does nothing, as there is no work to stop.
    return { runId, abort() {}, promise: Promise.reject(error) };
  }

  const { agentType, parentConvId = null, parentRunId = null, identityId = null } = options;
  const { label = agentType, runInBackground: background = false } = options;
  const facts = { runId, agentType, label, parentConvId, parentRunId, startedAt: Date.now(), background };
  // Inserted before the work starts, so that `finishRun` has a record to complete.
  record('insertRun', () => insertRun({ ...facts, id: runId, identityId }));
  broadcastAgentRunEvent({ ...facts, status: 'running' });

  const controller = new AbortController();
  const abort = (reason: StopReason) => controller.abort(reason);
  const promise = runToEnd({ facts, type, options, deps, controller });
  // No await separates the start of the run from this registration, so a quit or a revocation
  // cannot fall between them.
  enterWork({ id: runId, kind: 'sub-agent', conversationId: parentConvId, identityId, abort, settled: promise });
  return { runId, abort, promise };
}

function validateFork({ prompt, agentType, context }: ForkAgentOptions, deps: ForkAgentDeps): SubagentType {
  if (!trimmedText(prompt)) throw new Error('forkAgent: prompt must be a non-empty string');
  if (!trimmedText(agentType)) throw new Error('forkAgent: agentType must be a non-empty string');
  // Measured in bytes: 16,384 times "é" fills the cap exactly, and one more letter exceeds it.
  const bytes = Buffer.byteLength(context ?? '');
  if (bytes > SUBAGENT_MAX_CONTEXT_BYTES) throw new SubagentContextTooLargeError(bytes);
  const type = (deps.loadType ?? getSubagentType)(agentType);
  if (!type) throw new SubagentTypeNotFoundError(agentType);
  return type;
}

/**
 * The ending is awaited on both paths before the promise settles. Whoever awaits the run therefore
 * finds its worktree finalized, its record updated and its last event sent.
 */
async function runToEnd(run: Run): Promise<ForkAgentResult> {
  const { runId, agentType, label, startedAt } = run.facts;
  let answer: Answer;
  try {
    answer = await answerInTime(run);
  } catch (error) {
    await end(run, { status: error instanceof SubagentAbortError ? 'aborted' : 'error', error: errorMessage(error) });
    throw error;
  }
  // The system clock may be set back during a run; the elapsed time then stays at 0 instead of
  // going negative.
  const elapsedMs = Math.max(0, Date.now() - startedAt);
  // Based on the length of the raw reply, also under a schema; the five characters "12345" count
  // as 2 tokens.
  const tokensUsedEstimate = estimateTokens(answer.rawOutput.length);
  await end(run, { status: 'done', resultText: answer.rawOutput }, tokensUsedEstimate);
  return { runId, agentType, label, ...answer, elapsedMs, tokensUsedEstimate };
}

async function answerInTime(run: Run): Promise<Answer> {
  const { facts, type, options, deps, controller } = run;
  const { runId, agentType } = facts;
  const modelId = options.modelId ?? deps.defaultModel;
  const allowedTools = resolveAllowedTools(deps.parentTools, type.allowedTools, options.allowedTools);
  const signal = options.signal ? AbortSignal.any([controller.signal, options.signal]) : controller.signal;
  const timeoutMs = clampInteger(options.timeoutMs, SUBAGENT_DEFAULT_TIMEOUT_MS, 1, SUBAGENT_MAX_TIMEOUT_MS);
  // The signal shows only that the run was aborted. This flag tells the run's own time-out from a
  // caller, a revocation or a quit.
  let timedOut = false;
  const timer = setTimeout(() => {
    timedOut = true;
    controller.abort('timeout');
  }, timeoutMs);
  try {
    // The timer is already running, so creating the worktree counts against the time-out. A
    // missing manager throws inside the `try` and ends the run as an error.
    if (options.isolation === 'worktree') run.worktree = await createWorktree(run);
    const input = { modelId, signal, runId, agentType, allowedTools, worktreePath: run.worktree?.path };
    const complete = (messages: ApiMessage[]) => deps.runner({ ...input, messages });
    // The `await` matters: without it, `finally` would clear the timer while the dialogue was
    // still going on, and `catch` would miss its rejection.
    return await holdDialogue(type, options, { runId, modelId, signal, complete });
  } catch (error) {
    // After an abort, whatever error the runner gave up with becomes a `SubagentAbortError`. A
    // schema error is kept even then, since it describes an answer that did arrive; the run is
    // recorded as failed, not aborted.
    if (!signal.aborted || error instanceof SubagentSchemaError) throw error;
    throw new SubagentAbortError(timedOut ? timeoutMs : undefined);
  } finally {
    clearTimeout(timer);
  }
}

function createWorktree({ facts, deps }: Run): Promise<AgentWorktree> {
  if (!deps.worktreeManager) throw new Error('forkAgent: isolation: "worktree" requires deps.worktreeManager');
  return deps.worktreeManager.create(facts.runId);
}

type Outcome = Pick<FinishRunInput, 'status'> & Pick<AgentRunEvent, 'resultText' | 'error'>;

async function end(run: Run, outcome: Outcome, tokensEst?: number): Promise<void> {
  // Properties are evaluated in order, so `finishedAt` is taken before the worktree is finalized
  // and excludes the time for that.
  const ending = { ...outcome, finishedAt: Date.now(), worktreePath: await finalizeWorktree(run) };
  // Recorded before it is broadcast, so a listener that looks the run up finds its final state. A
  // run that failed has no token estimate.
  record('finishRun', () => finishRun({ id: run.facts.runId, ...ending, tokensEst }));
  broadcastAgentRunEvent({ ...run.facts, ...ending });
}

/** The path of a worktree that is kept. */
async function finalizeWorktree({ worktree, deps }: Run): Promise<string | null> {
  try {
    // Null when there was no worktree, when there is no manager, or when the manager did not keep
    // it.
    return worktree && (await deps.worktreeManager?.finalize(worktree))?.keep ? worktree.path : null;
  } catch (error) {
    // By now the outcome is decided; a failed clean-up must not replace the answer or the original
    // error.
    console.error('[subagent-runner] worktree finalize threw (continuing):', error);
    return null;
  }
}

/** No run fails because it could not be recorded. */
function record(operation: string, write: () => void): void {
  try {
    write();
  } catch (error) {
    console.error(`[subagent-runner] ${operation} failed (continuing):`, error);
  }
}
