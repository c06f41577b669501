/*
 * Runs applySnip with a test database and one filter file, and checks both the returned outcome
 * and the rows in the two tables. The filter is written and loaded anew before each test, and the
 * loader is shut down after it.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getDb } from '#services/db';
import { shellResult } from '#tests/command-outputs';
import { useDatabase } from '#tests/database';
import { applySnip } from './apply';
import { getUserFilterDir, reloadAllFilters, shutdownFilterLoader } from './loader';

const ON = { snipEnabled: true, bypassThisCall: false, conversationId: 'task', nowMs: 7 };
/**
 * The streams have 18 and 5 characters: 23 in all, and 5 + 2 = 7 tokens at four characters each,
 * rounded up per stream.
 */
const LONG = { stdout: 'first\nsecond\nthird', stderr: 'warns' };
/**
 * Without a stderrPipeline, stderr passes unchanged. Exit code 2 is listed so that a failing run
 * can be filtered too.
 */
const FILTER =
  '{name: first, description: "", match: {command: tool, exitCodes: [0, 2]}, pipeline: [{action: head, n: 1}]}';

useDatabase();
beforeEach(() => {
  writeFileSync(join(getUserFilterDir(), 'first.yaml'), FILTER);
  reloadAllFilters();
});
afterEach(shutdownFilterLoader);

const rowsOf = (table: string) => getDb().prepare(`SELECT * FROM ${table}`).all();

test('shrinks the output and records what the model receives', () => {
  const raw = shellResult({ ...LONG, exitCode: 2, stdoutTruncated: true });
  const { result, event, matchedFilter } = applySnip('CI=1 tool ', raw, ON);

  expect(result).toEqual({ ...raw, stdout: 'first' });
  expect(matchedFilter).toBe('first');
  // What is left is "first" and "warns": 10 characters, or 2 + 2 tokens.
  expect(event).toMatchObject({ bytesBefore: 23, bytesAfter: 10, tokensBefore: 7, tokensAfter: 4 });
  const call = { ts: 7, command: 'CI=1 tool ', conversation_id: 'task' };
  expect(rowsOf('snip_events')).toMatchObject([{ ...call, filter_name: 'first', bytes_before: 23, tokens_after: 4 }]);
  expect(rowsOf('snip_command_log')).toMatchObject([
    { ...call, command_head: 'tool', tokens: 4, matched_filter: 'first' },
  ]);
});

const UNFILTERED = [{ tokens: 7, matched_filter: null }];

// In the last row the filter runs, but cutting two short lines to one leaves 1 + 2 = 3 tokens as
// before, so the output stays raw while the log still names the filter.
test.each([
  { when: 'filtering is off', context: { snipEnabled: false }, log: [] },
  { when: 'the call asks for it', context: { bypassThisCall: true }, log: UNFILTERED },
  { when: 'no filter fits', command: 'other', log: UNFILTERED },
  { when: 'the exit code is not listed', fields: { exitCode: 1 }, log: UNFILTERED },
  { when: 'the command was killed', fields: { exitCode: null }, log: UNFILTERED },
  { when: 'no token is saved', fields: { stdout: 'a\nb' }, log: [{ tokens: 3, matched_filter: 'first' }] },
])('leaves the output raw when $when', ({ command = 'tool', context, fields, log }) => {
  const raw = shellResult({ ...LONG, ...fields });
  const outcome = applySnip(command, raw, { ...ON, ...context });

  // The very same object is expected, not an equal copy.
  expect(outcome.result).toBe(raw);
  expect(outcome).toMatchObject({
    event: null,
    bypassed: context?.bypassThisCall ?? false,
    matchedFilter: log[0]?.matched_filter ?? null,
  });
  expect(rowsOf('snip_command_log')).toMatchObject(log);
  expect(rowsOf('snip_events')).toEqual([]);
});

// With both tables gone the writes fail, which must not cost the caller the filtered output.
test('filters although nothing can be recorded', () => {
  getDb().exec('DROP TABLE snip_events; DROP TABLE snip_command_log');
  expect(applySnip('tool', shellResult(LONG), ON).result.stdout).toBe('first');
});
