/*
 * Pins down the texts and numbers that the run-state helpers derive from an automation or a goal.
 * Each case passes its moment as an argument, so the results do not depend on the real clock.
 */
import { expect, test } from 'vitest';
import type { Automation, Goal } from '#bridge';
import { automationDisplayState, compactDuration, formatWhen, goalDisplayState } from './run-state';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
/**
 * Far enough from zero that the oldest age below, nearly 168 hours, still gives a positive time.
 */
const NOW = 1_000 * HOUR;

test('a wait is rounded up, and a past moment down', () => {
  // Rounding up can carry into the next unit: 59,001 ms is 60 seconds and so "1m", and 47 hours
  // and a second is 48 hours and so "2d".
  const waits = [-5, 1, 59_000, 59_001, 61_000, 59 * MINUTE + 1, 47 * HOUR, 47 * HOUR + 1000, 72 * HOUR + 1];
  expect(waits.map(compactDuration)).toEqual(['0s', '1s', '59s', '1m', '2m', '1h', '47h', '2d', '4d']);
  // A negative age is a moment in the future, and reads "just now".
  const ages = [-HOUR, 119_000, 24 * HOUR - 1, 168 * HOUR - 1];
  expect(ages.map((age) => formatWhen(NOW - age, NOW))).toEqual(['just now', '1m ago', '23h ago', '6d ago']);
});

// The cases also fix precedence: disabled beats a pending retry, and a retry beats the next run.
// One attempt already made reads "Retry 2".
test.each([
  [{ enabled: false, disabledReason: 'one-shot-failed', retryAt: NOW }, 'Disabled', 'one-shot-failed'],
  [{ retryAt: NOW - 1, retryAttempt: 1, nextRunAt: NOW + HOUR }, 'Retry 2', 'in 0s'],
  [{ nextRunAt: NOW + 61_000 }, 'Next run', 'in 2m'],
  [{ trigger: { kind: 'event', eventName: 'push' } }, 'Waiting', 'event push'],
  [{}, 'No next run', 'Scheduler has no eligible occurrence'],
])('an automation with %j reads "%s"', (fields, label, detail) => {
  // `fields` comes last so that a case can override any default.
  const automation = { enabled: true, retryAt: null, nextRunAt: null, trigger: { kind: 'schedule' }, ...fields };
  expect(automationDisplayState(automation as Automation, NOW)).toEqual({ label, detail });
});

test('only an active goal goes on using its time', () => {
  const goal = {
    elapsedMs: 10_000,
    activeSince: NOW - 90_000,
    timeBudgetMs: 150_000,
    tokenUsed: 1500,
    tokenBudget: 1000,
  };
  // The running 90,000 ms are added to the stored 10,000, and 100,000 of 150,000 rounds to 67
  // percent. Tokens stand at 150 percent and are capped at 100.
  expect(goalDisplayState({ ...goal, lifecycleStatus: 'active' } as Goal, NOW)).toEqual({
    elapsedMs: 100_000,
    tokenPercent: 100,
    timePercent: 67,
    statusDetail: null,
  });
  // The same `activeSince` is ignored here, so 10,000 of 150,000 gives 7 percent. A budget of zero
  // yields null instead of a division by zero.
  expect(goalDisplayState({ ...goal, lifecycleStatus: 'blocked', tokenBudget: 0 } as Goal, NOW)).toEqual({
    elapsedMs: 10_000,
    tokenPercent: null,
    timePercent: 7,
    statusDetail: 'Blocked without a recorded reason',
  });
});
