import { expect, test } from 'vitest';
import { formatElapsed, formatSize } from './format';

test('sizes and elapsed times change their unit at its boundary', () => {
  expect([1023, 1024, 1536, 1_048_576].map(formatSize)).toEqual(['1023 B', '1 KB', '2 KB', '1.0 MB']);
  expect([-5, 59_999, 60_000, 125_000].map(formatElapsed)).toEqual(['0s', '59s', '1m 0s', '2m 5s']);
});
