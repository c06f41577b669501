/*
 * Checks that a runaway match is stopped, that later calls still work, and that other errors pass
 * through unchanged.
 */
import { expect, test } from 'vitest';
import { PatternTimeoutError, withPatternTimeLimit } from './timed-pattern';

test('interrupts a match that would never end, and works again afterwards', () => {
  // Each further `a` doubles the ways to split the run, and the `!` makes them all fail.
  expect(() => withPatternTimeLimit(() => /^(a+)+$/.test(`${'a'.repeat(100)}!`))).toThrow(PatternTimeoutError);
  expect(withPatternTimeLimit(() => /ready/.exec('is ready')?.index)).toBe(3);
  expect(() => withPatternTimeLimit(() => JSON.parse('{'))).toThrow(SyntaxError);
});
