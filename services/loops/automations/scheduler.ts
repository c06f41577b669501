// A tick takes the due automations one after another. Ticks overlap on purpose: while one waits for a slow model,
// the next takes up those that it has not reached.

import type { Automation } from '#bridge';
import { readLoopConfig } from '../config';
import { ticker } from '../ticker';
import { triggerKey } from '../triggers/times';
import { afterOccurrence, runOne } from './runner';
import { type AutomationInvocation, recoverInterruptedAutomationRuns } from './runs';
import { getAutomation, initializeAutomationNextRuns, listDueAutomationIds, saveProgress } from './store';

const TICK_INTERVAL_MS = 5000;

const timer = ticker(TICK_INTERVAL_MS, '[automations] tick failed:', tickAutomationsOnce);

export function startAutomations(): void {
  if (timer.isRunning()) return;
  recoverInterruptedAutomationRuns(Date.now());
  initializeAutomationNextRuns(Date.now());
  timer.start();
}

/** Runs in flight are neither awaited nor aborted. */
export const stopAutomations = timer.stop;

/** Answers the number of runs that it started. */
export async function tickAutomationsOnce(now = Date.now()): Promise<number> {
  const mayRun = () => readLoopConfig().enabled && !timer.isStopped();
  if (!mayRun()) return 0;
  let started = 0;
  for (const id of listDueAutomationIds(now)) {
    // During the runs before it, another tick may have run it, or the user changed it.
    const automation = getAutomation(id);
    const invocation = automation && dueInvocation(automation, now);
    if (!invocation) continue;
    if (!mayRun()) break;
    if (await runOrGiveUp(automation, invocation)) started++;
  }
  return started;
}

function dueInvocation(automation: Automation, now: number): AutomationInvocation | null {
  const { enabled, trigger, nextRunAt, retryAt, retryAttempt, lastTriggerKey } = automation;
  const dueAt = retryAt ?? nextRunAt;
  if (!enabled || dueAt === null || dueAt > now) return null;
  const occurrence = { triggerKind: trigger.kind, scheduledAt: nextRunAt, startedAt: now };
  if (retryAt === null) return { ...occurrence, triggerKey: triggerKey(trigger, dueAt), attempt: 1 };
  return lastTriggerKey ? { ...occurrence, triggerKey: lastTriggerKey, attempt: retryAttempt + 1 } : null;
}

/**
 * A quit can cut short the last allowed attempt, or one that gets no retry because the automation was off. Such an
 * occurrence can never start again, and the schedule must not wait behind it.
 */
async function runOrGiveUp(automation: Automation, invocation: AutomationInvocation): Promise<boolean> {
  const { id, trigger } = automation;
  if (invocation.attempt <= trigger.maxAttempts) {
    const { started, status } = await runOne(automation, invocation);
    if (status !== 'deduplicated') return started;
  }
  const retryAttempt = Math.min(invocation.attempt, trigger.maxAttempts);
  saveProgress(id, { ...afterOccurrence(trigger, 'failed', Date.now()), retryAttempt });
  return false;
}
