// The runs under way. Whoever starts one, the interface sees its progress and can cancel it.

import { randomUUID } from 'node:crypto';
import {
  type ActiveResearchRun,
  type DeepResearchOutcome,
  type ResearchDepth,
  type ResearchProgress,
  research,
} from '#bridge';
import { perRun } from '#platform';
import { errorMessage, push } from '#services/base';
import type { ResearchContext } from '../sources/ask-model';
import { runStages } from './stages';
import { FabricatedCitationError } from './synthesize';

const NO_COUNTS = { sourcesFound: 0, sourcesFetched: 0, claimsExtracted: 0, claimsAccepted: 0, claimsDisputed: 0 };

export class DeepResearchCancelledError extends Error {
  override name = 'DeepResearchCancelledError';
  constructor() {
    super('Deep research run was cancelled.');
  }
}

interface ResearchRequest extends Omit<ResearchContext, 'signal'> {
  question: string;
  depth: ResearchDepth;
  /** For a caller that needs the id before the run has ended. */
  runId?: string;
  abortSignal?: AbortSignal;
}

/**
 * An entry lives from the start of runDeepResearch until its finally block. The lookups below
 * therefore treat a finished run like one that never existed: cancelRun gives false and
 * getRunStatus gives null.
 */
const activeRuns = perRun(() => new Map<string, { run: ActiveResearchRun; controller: AbortController }>());

/** The run is registered, and its first snapshot sent, before this returns. */
export async function runDeepResearch(request: ResearchRequest): Promise<DeepResearchOutcome> {
  const { question, depth, runId = randomUUID(), abortSignal, ...task } = request;
  const ids = { runId, conversationId: task.conversationId };
  const startedAt = Date.now();
  const controller = new AbortController();
  // Two things can stop a run: cancelRun through the controller, or the caller's own signal. The
  // stages see only the merged signal, so they need not know which one fired.
  const signal = AbortSignal.any(abortSignal ? [controller.signal, abortSignal] : [controller.signal]);
  const run: ActiveResearchRun = {
    ...ids,
    startedAt,
    lastProgress: { ...ids, ...NO_COUNTS, stage: 'planning', elapsedMs: 0 },
  };

  function report(progress: Partial<ResearchProgress>): void {
    // Counts reported by earlier stages carry over, since each report names only what changed. A
    // new object is built every time, so a snapshot already handed out is not altered later.
    run.lastProgress = { ...run.lastProgress, ...progress, elapsedMs: Date.now() - startedAt };
    push(research.onProgress, run.lastProgress);
  }

  // No await comes before this line, so the id can be looked up as soon as the caller has its
  // promise. The map holds one entry per id, so a runId passed in must not belong to a run still
  // under way.
  activeRuns().set(runId, { run, controller });
  try {
    const findings = await runStages({ question, depth, startedAt }, { ...task, signal }, report);
    report({ stage: 'done' });
    // The time is taken from the "done" report just sent, so the outcome and the last snapshot
    // agree.
    const outcome = { ...ids, ...findings, elapsedMs: run.lastProgress.elapsedMs };
    push(research.onCompleted, outcome);
    return outcome;
  } catch (cause) {
    // Once the signal has fired, whatever was thrown counts as a cancellation, because an
    // interrupted stage may fail with an error of its own.
    const error = signal.aborted ? new DeepResearchCancelledError() : cause;
    report(signal.aborted ? { stage: 'cancelled' } : { stage: 'failed', error: describeFailure(error) });
    push(research.onFailed, { ...ids, error: errorMessage(error) });
    throw error;
  } finally {
    activeRuns().delete(runId);
  }
}

/** False when no such run is under way. */
export function cancelRun(runId: string): boolean {
  const active = activeRuns().get(runId);
  // The entry stays until the run has unwound, so a second call in that short time still returns
  // true.
  active?.controller.abort(new DeepResearchCancelledError());
  return active !== undefined;
}

export function cancelAllResearchRuns(): void {
  for (const runId of activeRuns().keys()) cancelRun(runId);
}

export function getRunStatus(runId: string): ResearchProgress | null {
  return activeRuns().get(runId)?.run.lastProgress ?? null;
}

/** Oldest first. */
export function listActiveRuns(): ActiveResearchRun[] {
  return [...activeRuns().values()].map(({ run }) => run);
}

function describeFailure(error: unknown): string {
  return error instanceof FabricatedCitationError
    ? `Synthesizer cited indices not present in the source pool: ${error.invented.join(', ')}.`
    : errorMessage(error);
}
