/*
 * Drives the snip requests from end to end against a test database: small helpers write rows
 * through the tracking functions, and the tests read them back through the registered handlers.
 * The clock stands still, so day boundaries and time windows give exact numbers. The handlers are
 * registered anew before each test, and the filter loader is shut down after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { snip } from '#bridge';
import { getDb } from '#services/db';
import { readSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { registerSnipHandlers } from './handlers';
import { shutdownFilterLoader } from './loader';
import { ONE_DAY_MS, recordCommandLog, recordSnipEvent } from './tracking';

/**
 * Sparkline slots are whole multiples of a day since the epoch, so this is the exact first
 * millisecond of one.
 */
const MIDNIGHT = 20_000 * ONE_DAY_MS;
const NOW = MIDNIGHT + 1000;
/**
 * Fits both emptied tables and the fallback after a failed query. It leaves out the byte totals
 * and the switch, so it goes with toMatchObject.
 */
const NO_SAVINGS = {
  totalEvents: 0,
  totalTokensBefore: 0,
  avgSavings: 0,
  topByTokens: [],
  sparkline: Array(14).fill(0),
};

const desktop = useDatabase();
beforeEach(() => {
  // Only Date is faked, so real timers keep running for any awaited work that needs them.
  vi.useFakeTimers({ now: NOW, toFake: ['Date'] });
  registerSnipHandlers();
});
afterEach(shutdownFilterLoader);

/**
 * Four bytes per token make the expected byte totals 200 * 4 = 800 and 80 * 4 = 320.
 */
function saved(filter: string, ts: number, tokensBefore: number, tokensAfter: number): void {
  const bytes = { bytesBefore: tokensBefore * 4, bytesAfter: tokensAfter * 4 };
  recordSnipEvent({ filter, ts, command: 'cmd', tokensBefore, tokensAfter, ...bytes, durationMs: 1 });
}

function ran(command: string, daysAgo: number, tokens: number, matchedFilter: string | null = null): void {
  const commandHead = command.split(' ')[0]!;
  recordCommandLog({ ts: NOW - daysAgo * ONE_DAY_MS, command, commandHead, tokens, matchedFilter });
}

test('sums the savings in all, by filter and by day', async () => {
  // Older than the 14 sparkline days, yet part of the totals.
  saved('old', MIDNIGHT - 20 * ONE_DAY_MS, 100, 50);
  saved('git', MIDNIGHT - 13 * ONE_DAY_MS, 10, 9);
  // One millisecond before midnight still belongs to yesterday, the slot that holds 2.
  saved('git', MIDNIGHT - 1, 10, 8);
  saved('git', MIDNIGHT, 60, 3);
  // The last slot ends before this moment, so these 10 saved tokens are missing from the sparkline
  // alone.
  saved('tomorrow', MIDNIGHT + ONE_DAY_MS, 20, 10);

  // Saved in all: 200 - 80 = 120, and 120 / 200 = 0.6. For git: 1 + 2 + 57 = 60 of 80, which is
  // 0.75.
  expect(await desktop.call(snip.stats)).toEqual({
    enabled: true,
    totalEvents: 5,
    totalBytesBefore: 800,
    totalBytesAfter: 320,
    totalTokensBefore: 200,
    totalTokensAfter: 80,
    avgSavings: 0.6,
    topByTokens: [
      { filter: 'git', runs: 3, tokensSaved: 60, savingsRatio: 0.75 },
      { filter: 'old', runs: 1, tokensSaved: 50, savingsRatio: 0.5 },
      { filter: 'tomorrow', runs: 1, tokensSaved: 10, savingsRatio: 0.5 },
    ],
    sparkline: [1, ...Array(11).fill(0), 2, 57],
  });
  expect(await desktop.call(snip.recent)).toHaveLength(5);
  // A limit of 0 is raised to 1, which leaves the row with the latest timestamp.
  expect(await desktop.call(snip.recent, { limit: 0 })).toEqual([
    { ts: MIDNIGHT + ONE_DAY_MS, filter: 'tomorrow', command: 'cmd', tokensBefore: 20, tokensAfter: 10, durationMs: 1 },
  ]);
});

test('suggests the costliest commands that no filter handled', async () => {
  ran('git diff', 1, 10);
  ran('git show', 2, 20);
  // Too old for the default 7 days, so its tokens do not count, but as the costliest run it still
  // supplies the sample.
  ran('git blame', 30, 500);
  ran('git log', 0, 900, 'git-log');
  // Heads differ by case, so this is a group of its own, and its 40 tokens rank above git's 10 +
  // 20 = 30.
  ran('Git', 0, 40);

  expect(await desktop.call(snip.discover)).toEqual({
    sinceMs: NOW - 7 * ONE_DAY_MS,
    scannedCommandHeads: 2,
    suggestions: [
      { commandPattern: 'Git', runs: 1, estimatedTokens: 40, sampleCommand: 'Git', suggestedCategory: 'other' },
      { commandPattern: 'git', runs: 2, estimatedTokens: 30, sampleCommand: 'git blame', suggestedCategory: 'git' },
    ],
  });
  // 1000 days are cut to 365, which lets git blame in: 10 + 20 + 500 = 530 tokens now beat 40, and
  // the limit leaves one row.
  expect(await desktop.call(snip.discover, { sinceDays: 1000, limit: 1.5 })).toMatchObject({
    sinceMs: NOW - 365 * ONE_DAY_MS,
    suggestions: [{ commandPattern: 'git', runs: 3 }],
  });
});

test('clears the whole history, or says that it could not', async () => {
  saved('git', NOW, 10, 1);
  ran('ls', 0, 5);
  await desktop.call(snip.clearHistory);
  expect(await desktop.call(snip.stats)).toMatchObject(NO_SAVINGS);
  expect((await desktop.call(snip.discover)).suggestions).toEqual([]);

  saved('git', NOW, 10, 1);
  // Makes the second DELETE fail, so the transaction has to bring back the event that the first
  // one removed.
  getDb().exec('DROP TABLE snip_command_log');
  expect(await desktop.ask(snip.clearHistory)).toEqual({ success: false, error: 'snip:clearHistory failed' });
  expect(await desktop.call(snip.recent)).toHaveLength(1);

  getDb().exec('DROP TABLE snip_events');
  expect(await desktop.call(snip.stats)).toMatchObject(NO_SAVINGS);
});

test('a switch is on only for true', async () => {
  expect(await desktop.call(snip.setVerbose, { verbose: true })).toEqual({ verbose: true });
  // A truthy string is not `true`, so it switches off.
  expect(await desktop.call(snip.setEnabled, { enabled: 'true' as never })).toEqual({ enabled: false });
  expect(readSettings()).toMatchObject({ snipEnabled: false, snipVerbose: true });
  expect((await desktop.call(snip.stats)).enabled).toBe(false);
});

test('opens the filter folder, and names it even without a file manager', async () => {
  const folder = await desktop.call(snip.openFilterDir);
  expect(desktop.opener.opened).toEqual([folder]);
  desktop.opener.failure = 'no file manager';
  expect(await desktop.call(snip.openFilterDir)).toBe(folder);
});
