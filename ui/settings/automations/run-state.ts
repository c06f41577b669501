// Where an automation or a goal stands, in words.

import type { Automation, Goal } from '#bridge';
import { formatSpan, spentPercent } from '#ui/kit';

const MINUTE_MS = 60_000;
const WEEK_MS = 7 * 1440 * MINUTE_MS;

export interface AutomationDisplayState {
  label: string;
  detail: string;
}

/**
 * The checks run in order of precedence and the first match decides. A disabled automation shows
 * as such even if it still has a retry or next run time, and a pending retry hides the regular
 * schedule.
 */
export function automationDisplayState(automation: Automation, now = Date.now()): AutomationDisplayState {
  const { enabled, disabledReason, retryAt, retryAttempt, nextRunAt, trigger } = automation;
  if (!enabled) {
    return disabledReason === 'one-shot-completed'
      ? { label: 'Completed', detail: 'Reminder completed' }
      : { label: 'Disabled', detail: disabledReason ?? 'No runs will start' };
  }
  // The stored attempt counts from zero, so `retryAttempt` 0 reads "Retry 1". An overdue retry
  // gives a negative span, which `compactDuration` raises to zero.
  if (retryAt !== null) return { label: `Retry ${retryAttempt + 1}`, detail: `in ${compactDuration(retryAt - now)}` };
  if (nextRunAt !== null) {
    return { label: 'Next run', detail: nextRunAt <= now ? 'due now' : `in ${compactDuration(nextRunAt - now)}` };
  }
  if (trigger.kind === 'event') return { label: 'Waiting', detail: `event ${trigger.eventName || '(unnamed)'}` };
  return { label: 'No next run', detail: 'Scheduler has no eligible occurrence' };
}

/** Rounded up to one unit: "59s", "2m", "47h", "4d". */
export function compactDuration(ms: number): string {
  // Rounding up keeps a countdown from understating the wait: 61,000 ms left reads "2m", not "1m".
  return formatSpan(Math.max(0, ms), Math.ceil, 48);
}

/** How long ago, rounded down. After a week it is the date and time. */
export function formatWhen(at: number, now = Date.now()): string {
  const age = now - at;
  // A time in the future gives a negative age and also lands here, so clock skew never yields a
  // negative span.
  if (age < MINUTE_MS) return 'just now';
  return age < WEEK_MS ? `${formatSpan(age)} ago` : new Date(at).toLocaleString();
}

interface GoalDisplayState {
  elapsedMs: number;
  tokenPercent: number | null;
  timePercent: number | null;
  statusDetail: string | null;
}

/** For a goal as it is stored: its `elapsedMs` lacks the stretch since `activeSince`. */
export function goalDisplayState(goal: Goal, now = Date.now()): GoalDisplayState {
  // Only an active goal with an open stretch is still gaining time. With 60,000 ms stored and
  // `activeSince` 30,000 ms ago, the total is 90,000 ms.
  const runningMs = goal.lifecycleStatus === 'active' && goal.activeSince !== null ? now - goal.activeSince : 0;
  // A clock that lies behind `activeSince` must not shorten the stored time.
  const elapsedMs = goal.elapsedMs + Math.max(0, runningMs);
  return {
    elapsedMs,
    tokenPercent: spentPercent(goal.tokenUsed, goal.tokenBudget),
    timePercent: spentPercent(elapsedMs, goal.timeBudgetMs),
    statusDetail: statusDetailOf(goal),
  };
}

/**
 * `||` makes empty text fall back to the stock sentence too, not just null.
 */
function statusDetailOf({ lifecycleStatus, blocker, completion, transitionReason }: Goal): string | null {
  if (lifecycleStatus === 'blocked') return blocker || 'Blocked without a recorded reason';
  if (lifecycleStatus === 'completed') return completion || 'Completed without recorded evidence';
  if (lifecycleStatus === 'aborted') return transitionReason || 'Aborted by user or system';
  return null;
}
