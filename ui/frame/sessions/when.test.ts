/*
 * Checks the wordings at the last millisecond before they change, and also a time in the future
 * and the first age shown as a date.
 */
import { expect, test } from 'vitest';
import { formatSessionWhen } from './when';

const NOW = 1e12;
const MINUTE = 60_000;
const DAY = 1440 * MINUTE;

test.each([
  [-DAY, 'now'],
  [MINUTE - 1, 'now'],
  [60 * MINUTE - 1, '59m'],
  [DAY - 1, '23h'],
  [7 * DAY - 1, '6d'],
  [7 * DAY, new Date(NOW - 7 * DAY).toLocaleDateString()],
])('an age of %i ms reads "%s"', (age, text) => {
  expect(formatSessionWhen(NOW - age, NOW)).toBe(text);
});
