import { randomUUID } from 'node:crypto';
import type { AutomationTrigger } from '#bridge';
import { errorCode } from '#services/base';
import { transaction } from '#services/db';
import { table } from '../store/table';
import { getAutomation, saveProgress } from './store';

export interface AutomationRun {
  id: string;
  automationId: string;
  triggerKey: string;
  triggerKind: AutomationTrigger['kind'] | 'manual';
  /** The planned time of the occurrence; null for a run by hand. */
  scheduledAt: number | null;
  startedAt: number;
  finishedAt: number | null;
  attempt: number;
  status: 'running' | 'completed' | 'failed' | 'interrupted';
  result: string | null;
  error: string | null;
}

/** What starts one run. */
export type AutomationInvocation = Pick<
  AutomationRun,
  'triggerKind' | 'triggerKey' | 'scheduledAt' | 'attempt' | 'startedAt'
>;

export type RunEnd = { status: 'completed'; result: string } | { status: 'failed'; error: string };

const runs = table<AutomationRun>('automation_runs', [
  'id',
  'automationId',
  'triggerKey',
  'triggerKind',
  'scheduledAt',
  'startedAt',
  'finishedAt',
  'attempt',
  'status',
  'result',
  'error',
]);

/** Null when this attempt at this occurrence was begun before. */
export function beginAutomationRun(automationId: string, invocation: AutomationInvocation): AutomationRun | null {
  try {
    return runs.insert({ ...invocation, id: randomUUID(), automationId, status: 'running' });
  } catch (error) {
    if (errorCode(error) === 'SQLITE_CONSTRAINT_UNIQUE') return null;
    throw error;
  }
}

/** Closes the run, unless another process has taken it for interrupted, and makes it the automation's last one. */
export function settleAutomationRun(run: AutomationRun, end: RunEnd, finishedAt: number): void {
  transaction(() => {
    if (runs.get(run.id)?.status === 'running') runs.update(run.id, { ...end, finishedAt });
    saveProgress(run.automationId, {
      lastRunAt: finishedAt,
      lastResult: end.status === 'completed' ? end.result : `[error] ${end.error}`,
      // A pending retry repeats the stored key, which a run by hand must not replace.
      ...(run.triggerKind !== 'manual' && { lastTriggerKey: run.triggerKey }),
    });
  });
}

/** The twenty newest. */
export function listAutomationRuns(automationId: string): AutomationRun[] {
  return runs.select('WHERE automation_id = ? ORDER BY started_at DESC, attempt DESC LIMIT 20', automationId);
}

/**
 * Closes the runs that the last process left open, and has their occurrences tried again at once. A run by hand is
 * not repeated: it stands for no occurrence, and the command line may still be working on it.
 */
export function recoverInterruptedAutomationRuns(now: number): void {
  transaction(() => {
    for (const run of runs.select("WHERE status = 'running' ORDER BY started_at")) {
      runs.update(run.id, { status: 'interrupted', finishedAt: now, error: 'app restarted during run' });
      if (run.triggerKind === 'manual' || !getAutomation(run.automationId)?.enabled) continue;
      saveProgress(run.automationId, { retryAttempt: run.attempt, retryAt: now, lastTriggerKey: run.triggerKey });
    }
  });
}
