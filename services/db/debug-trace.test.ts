/*
 * Drives the debug trace on a fake clock and compares the log file it leaves. Lines wait in a
 * buffer until the 250 ms timer, flushTrace or the function returned by startDebugTrace writes
 * them. Time moves only when a test advances it, so "ts" and both intervals come out exact.
 */
import { existsSync, readFileSync, statSync, truncateSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { userDataPath } from '#services/base';
import { patchSettings } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { flushTrace, startDebugTrace, trace } from './debug-trace';

useDesktop();
beforeEach(() => {
  vi.useFakeTimers({ now: 7 });
  patchSettings({ debugTrace: true });
});

const logPath = () => userDataPath('oskavel-debug.log');

test('lines are written in batches, once started and while the setting is true', () => {
  trace('main.before-start');
  const stop = startDebugTrace();
  trace('main.first', { n: 1 });
  // JSON.stringify throws on a BigInt, so this line is dropped while the one before it stays
  // buffered.
  trace('main.unwritable', { n: 1n });
  patchSettings({ debugTrace: 'true' });
  expect(existsSync(logPath())).toBe(false);
  vi.advanceTimersByTime(250);
  expect(readFileSync(logPath(), 'utf8')).toBe('{"ts":7,"tag":"main.first","n":1}\n');

  // 250 + 1250 ms makes the cached setting 1500 ms old, so the next trace reads it again.
  vi.advanceTimersByTime(1250);
  trace('main.off');
  patchSettings({ debugTrace: true });
  vi.advanceTimersByTime(1500);
  trace('main.last');
  stop();
  expect(readFileSync(logPath(), 'utf8').match(/main\.\w+/g)).toEqual(['main.first', 'main.last']);
});

test('a log of 20 MB is moved aside, a smaller one is not', () => {
  const traceAndFlush = () => {
    trace('main.line');
    flushTrace();
  };
  startDebugTrace();
  traceAndFlush();
  // The size is taken before the append, so one byte under the limit still appends.
  truncateSync(logPath(), 20 * 2 ** 20 - 1);
  traceAndFlush();
  expect(existsSync(`${logPath()}.prev`)).toBe(false);
  truncateSync(logPath(), 20 * 2 ** 20);
  traceAndFlush();
  expect(statSync(`${logPath()}.prev`).size).toBe(20 * 2 ** 20);
  expect(readFileSync(logPath(), 'utf8')).toBe('{"ts":7,"tag":"main.line"}\n');
});
