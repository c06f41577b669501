/*
 * Pins the rounding and unit boundaries of the formatters.
 */
import { expect, test } from 'vitest';
import { formatCount, formatElapsed, formatSize } from './format';

test('sizes, elapsed times and counts change their unit at its boundary', () => {
  expect([1023, 1024, 1536, 1_048_576].map(formatSize)).toEqual(['1023 B', '1 KB', '2 KB', '1.0 MB']);
  expect([-5, 59_999, 60_000, 125_000].map(formatElapsed)).toEqual(['0s', '59s', '1m 0s', '2m 5s']);
  // The unit is chosen before rounding: 999_950 stays in thousands, where 9999.5 tenths round to
  // 10000, hence "1000.0k".
  const counts = [999, 1150, 999_949, 999_950, 1_000_000];
  expect(counts.map((count) => formatCount(count))).toEqual(['999', '1.2k', '999.9k', '1000.0k', '1.0M']);
  expect(formatCount(1_005_000, 2)).toBe('1.01M');
});
