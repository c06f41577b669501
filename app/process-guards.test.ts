/*
 * Pins down which failures count as updater noise, judged by stack, message or code.
 */
import { expect, test } from 'vitest';
import { isUpdaterNoise } from './process-guards';

// EPIPE counts only with "update" in the stack. "HttpError: none" has no number, and a stack with
// "update" is not enough without that code.
test.each([
  [{ message: 'failed', stack: 'at read (resources/app-update.yml)' }, true],
  ['Cannot find https://host/releases/download/v1.2.3/latest.yml', true],
  [new Error('httperror: 404'), true],
  [new Error('Write after end'), true],
  [{ code: 'ERR_STREAM_DESTROYED' }, true],
  [{ code: 'EPIPE', stack: 'at downloadUpdate' }, true],
  [{ code: 'EPIPE', stack: 'at writeToTerminal' }, false],
  [{ message: 'HttpError: none', stack: 'at updateGoal' }, false],
  [undefined, false],
])('%o is noise of the updater: %s', (reason, isNoise) => {
  expect(isUpdaterNoise(reason)).toBe(isNoise);
});
