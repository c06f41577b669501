/*
 * Checks the short texts for times, streams and calls at the values where rounding, counting or
 * cutting changes the result.
 */
import { expect, test } from 'vitest';
import { formatDuration } from './after-action/texts';
import { formatRelative } from './background/format-relative';
import { streamProgress, summarizeArgs } from './sources/feed-texts';

test('times are rounded before their unit is chosen', () => {
  expect([750, 9960, 42_400, 119_600].map(formatDuration)).toEqual(['750ms', '10.0s', '42s', '2m 0s']);
  const now = 1e12;
  // 59.5 seconds round to 60 and so become 1m; 59.5 minutes become 1h, and 23.5 hours 1d.
  const relative = [0, -59_500, 3_570_000, -84_600_000].map((offset) => formatRelative(now + offset, now));
  expect(relative).toEqual(['in 0s', '1m ago', 'in 1h', '1d ago']);
});

// Four characters count as one token: `Eight ch` has 8 and gives ~2, `Four` gives ~1.
test.each([
  ['', '', 'streaming…', 'awaiting first token…'],
  ['<think>', '', 'thinking…', 'awaiting first token…'],
  ['', 'Eight ch', 'thinking…', '~2 reasoning'],
  ['<think>Four</think>Eight ch', '', 'streaming…', '~1 reasoning · ~2 reply'],
])('the stream %j with the reasoning %j', (content, reasoning, phase, amounts) => {
  expect(streamProgress(content, reasoning)).toEqual({ phase, amounts });
});

test('a call is summed up by its first argument', () => {
  // The last text is one character over the 48 that are kept.
  const summaries = [{}, { path: 'a', more: 1 }, { range: { to: 2 } }, { text: 'x'.repeat(49) }].map(summarizeArgs);
  expect(summaries).toEqual(['', 'path: a', 'range: {"to":2}', `text: ${'x'.repeat(48)}…`]);
});
