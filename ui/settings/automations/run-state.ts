// Where an automation or a goal stands, in words.

import type { Automation, Goal } from '#bridge';
import { spentPercent } from '#ui/kit';

export interface AutomationDisplayState {
  label: string;
  detail: string;
}

export function automationDisplayState(automation: Automation, now = Date.now()): AutomationDisplayState {
  const { enabled, disabledReason, retryAt, retryAttempt, nextRunAt, trigger } = automation;
  if (!enabled) {
    return disabledReason === 'one-shot-completed'
      ? { label: 'Completed', detail: 'Reminder completed' }
      : { label: 'Disabled', detail: disabledReason ?? 'No runs will start' };
  }
  if (retryAt !== null) return { label: `Retry ${retryAttempt + 1}`, detail: `in ${compactDuration(retryAt - now)}` };
  if (nextRunAt !== null) {
    return { label: 'Next run', detail: nextRunAt <= now ? 'due now' : `in ${compactDuration(nextRunAt - now)}` };
  }
  if (trigger.kind === 'event') return { label: 'Waiting', detail: `event ${trigger.eventName || '(unnamed)'}` };
  return { label: 'No next run', detail: 'Scheduler has no eligible occurrence' };
}

/** Rounded up to one unit: "59s", "2m", "47h", "4d". */
export function compactDuration(ms: number): string {
  const seconds = Math.max(0, Math.ceil(ms / 1000));
  if (seconds < 60) return `${seconds}s`;
  const minutes = Math.ceil(seconds / 60);
  if (minutes < 60) return `${minutes}m`;
  const hours = Math.ceil(minutes / 60);
  return hours < 48 ? `${hours}h` : `${Math.ceil(hours / 24)}d`;
}

/** How long ago, rounded down. After a week it is the date and time. */
export function formatWhen(at: number, now = Date.now()): string {
  const minutes = Math.floor((now - at) / 60_000);
  if (minutes < 1) return 'just now';
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  if (hours < 24) return `${hours}h ago`;
  const days = Math.floor(hours / 24);
  return days < 7 ? `${days}d ago` : new Date(at).toLocaleString();
}

interface GoalDisplayState {
  elapsedMs: number;
  tokenPercent: number | null;
  timePercent: number | null;
  statusDetail: string | null;
}

/** For a goal as it is stored: its `elapsedMs` lacks the stretch since `activeSince`. */
export function goalDisplayState(goal: Goal, now = Date.now()): GoalDisplayState {
  const runningMs = goal.lifecycleStatus === 'active' && goal.activeSince !== null ? now - goal.activeSince : 0;
  const elapsedMs = goal.elapsedMs + Math.max(0, runningMs);
  return {
    elapsedMs,
    tokenPercent: spentPercent(goal.tokenUsed, goal.tokenBudget),
    timePercent: spentPercent(elapsedMs, goal.timeBudgetMs),
    statusDetail: statusDetailOf(goal),
  };
}

function statusDetailOf({ lifecycleStatus, blocker, completion, transitionReason }: Goal): string | null {
  if (lifecycleStatus === 'blocked') return blocker || 'Blocked without a recorded reason';
  if (lifecycleStatus === 'completed') return completion || 'Completed without recorded evidence';
  if (lifecycleStatus === 'aborted') return transitionReason || 'Aborted by user or system';
  return null;
}
