// When a trigger is due. The next time is always counted forward from now: missed occurrences are not made up.

import type { AutomationTrigger } from '#bridge';
import { nextFireAfter } from './cron';

export function initialNextRunAt(trigger: AutomationTrigger, now: number): number | null {
  return trigger.kind === 'one_shot' ? Math.max(trigger.at, now) : nextRunAfterSettlement(trigger, now);
}

/** Nothing raises named events, so such a trigger is never due. */
export function nextRunAfterSettlement(trigger: AutomationTrigger, now: number): number | null {
  if (trigger.kind === 'one_shot' || trigger.kind === 'event') return null;
  if (trigger.kind === 'schedule' && trigger.cron) return nextFireAfter(trigger.cron, now);
  return trigger.everySeconds ? nextIntervalBoundary(trigger.everySeconds, trigger.startAt ?? now, now) : null;
}

/** Null when no attempt is left. */
export function retryAt(trigger: AutomationTrigger, attempt: number, failedAt: number): number | null {
  return attempt >= trigger.maxAttempts ? null : failedAt + trigger.retryDelaySeconds * 1000 * 2 ** (attempt - 1);
}

/** Names one occurrence, so that each of its attempts is started once. */
export function triggerKey({ kind }: AutomationTrigger, scheduledAt: number): string {
  return `${kind}:${scheduledAt}`;
}

function nextIntervalBoundary(everySeconds: number, anchor: number, now: number): number {
  const intervalMs = everySeconds * 1000;
  return anchor > now ? anchor : anchor + (Math.floor((now - anchor) / intervalMs) + 1) * intervalMs;
}
