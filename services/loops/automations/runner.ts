// One run of an automation: a single completion without tools or history, or the wake of a goal's loop.

import { randomUUID } from 'node:crypto';
import {
  type Automation,
  type AutomationRunOutcome,
  type AutomationTrigger,
  DEFAULT_AUTOMATION_MODEL,
  type Fields,
} from '#bridge';
import { perRun } from '#platform';
import { cutText, errorMessage } from '#services/base';
import { transaction } from '#services/db';
import { boundedJsonPreview, recordEvent } from '#services/event-log';
import { chatOnce } from '#services/providers';
import { wakeGoalFromAutomation } from '../goals/binding';
import { serializeAutomationTrigger } from '../triggers/parse';
import { nextRunAfterSettlement, retryAt } from '../triggers/times';
import {
  type AutomationInvocation,
  type AutomationRun,
  beginAutomationRun,
  type RunEnd,
  settleAutomationRun,
} from './runs';
import { getAutomation, type Progress, saveProgress } from './store';

const RESULT_MAX_CHARS = 4000;

/** The ids of those with a run in flight in this process. */
const runningAutomations = perRun(() => new Set<string>());

/** A run by hand. It works while loops are off, and leaves the schedule alone. */
export async function runAutomation(id: string): Promise<AutomationRunOutcome> {
  const automation = getAutomation(id);
  if (!automation) return { started: false, status: 'not-found', automationId: id, triggerKey: '', attempt: 0 };
  // A fresh key per call keeps a run by hand from being taken for a repeat of an earlier one.
  const triggerKey = `manual:${randomUUID()}`;
  return runOne(automation, {
    triggerKind: 'manual',
    triggerKey,
    scheduledAt: null,
    attempt: 1,
    startedAt: Date.now(),
  });
}

/**
 * Two guards stand before the work: the set stops a second run in this process, and the insert in
 * beginAutomationRun stops a second start of the same attempt at the same occurrence. The status
 * tells them apart, and it has to, since the scheduler closes the occurrence on deduplicated and
 * leaves it alone on already-running.
 */
export async function runOne(automation: Automation, invocation: AutomationInvocation): Promise<AutomationRunOutcome> {
  const { id } = automation;
  const about = { automationId: id, triggerKey: invocation.triggerKey, attempt: invocation.attempt };
  const running = runningAutomations();
  if (running.has(id)) return { started: false, status: 'already-running', ...about };
  const run = beginAutomationRun(id, invocation);
  if (!run) return { started: false, status: 'deduplicated', ...about };
  // Nothing is awaited between the check of the set and this line, so two calls cannot both get
  // past it.
  running.add(id);
  try {
    return { started: true, status: await perform(automation, run), ...about };
  } finally {
    running.delete(id);
  }
}

/** The schedule once an occurrence is over, by a success or for want of attempts. */
export function afterOccurrence(trigger: AutomationTrigger, status: RunEnd['status'], now: number): Progress {
  // A one_shot that completes gets retryAttempt 0 and the reason one-shot-completed, which
  // saveProgress turns into switched off. After a failure retryAttempt is absent here, and the
  // callers supply it.
  return {
    nextRunAt: nextRunAfterSettlement(trigger, now),
    retryAt: null,
    ...(status === 'completed' && { retryAttempt: 0 }),
    ...(trigger.kind === 'one_shot' && { disabledReason: `one-shot-${status}` as const }),
  };
}

async function perform(automation: Automation, run: AutomationRun): Promise<RunEnd['status']> {
  const { id: automationId, label, prompt } = automation;
  const { triggerKind, triggerKey, attempt, startedAt } = run;
  const model = automation.model || DEFAULT_AUTOMATION_MODEL;
  const correlationId = randomUUID();

  function record(stage: 'started' | RunEnd['status'], details?: Fields): void {
    const about = { automationId, label, triggerKind, triggerKey, attempt, model, startedAt };
    recordEvent({
      type: `automation.${stage}`,
      actorKind: 'system',
      severity: stage === 'failed' ? 'error' : 'info',
      automationId,
      correlationId,
      entityKind: 'automation',
      entityId: automationId,
      payload: { ...about, replyPreview: null, errorPreview: null, ...details },
    });
  }

  async function work(): Promise<string> {
    // The wake is synchronous and asks no model here; its JSON becomes the result of the run, and
    // a refusal throws into the catch of perform.
    if (automation.goalId) return JSON.stringify(wakeGoalFromAutomation(automation));
    const audit = { correlationId, purpose: 'other', role: 'automation' } as const;
    return (await chatOnce([{ role: 'user', content: prompt }], model, undefined, audit)).content;
  }

  record('started');
  try {
    const reply = await work();
    settle(automation, run, { status: 'completed', result: cutText(reply, RESULT_MAX_CHARS) });
    record('completed', { durationMs: Date.now() - startedAt, replyPreview: boundedJsonPreview(reply) });
    return 'completed';
  } catch (failure) {
    // The failure ends here: it is stored and logged, and the caller sees the status failed.
    const error = errorMessage(failure) || 'unknown';
    const errorClass = failure instanceof Error ? failure.constructor.name : undefined;
    settle(automation, run, { status: 'failed', error });
    record('failed', { durationMs: Date.now() - startedAt, errorPreview: boundedJsonPreview(error), errorClass });
    return 'failed';
  }
}

/** A trigger that was edited during the run has a schedule of its own already. */
function settle({ id, trigger }: Automation, run: AutomationRun, end: RunEnd): void {
  const now = Date.now();
  transaction(() => {
    settleAutomationRun(run, end, now);
    // The automation is read again because the one passed in dates from before the run. If it was
    // deleted meanwhile, stored is undefined and the schedule is not touched.
    const stored = getAutomation(id)?.trigger;
    const isUnchanged = stored && serializeAutomationTrigger(stored) === serializeAutomationTrigger(trigger);
    if (run.triggerKind === 'manual' || !isUnchanged) return;
    // Null stands for no further attempt, which ends the occurrence just as a success does.
    const retry = end.status === 'failed' ? retryAt(trigger, run.attempt, now) : null;
    const schedule = retry === null ? afterOccurrence(trigger, end.status, now) : { retryAt: retry };
    // The order of the spread matters. If attempt 2 fails with a retry left, retryAttempt becomes
    // 2 and the scheduler starts attempt 3; if it completes, the 0 from afterOccurrence overrides
    // the 2. While a retry is pending, nextRunAt is not written.
    saveProgress(id, { retryAttempt: run.attempt, ...schedule });
  });
}
