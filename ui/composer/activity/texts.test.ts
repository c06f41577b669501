/*
 * Checks the pure functions behind the activity list with tables of inputs and results, needing no
 * page. The cases sit at the limits, where an off-by-one would show.
 */
import { expect, test } from 'vitest';
import type { FollowUp } from '#bridge';
import type { ToolCallCard } from '#ui/state';
import { collapsedSummary, formatCallElapsed } from './call-texts';
import { presentFollowUpActivity } from './follow-up-activity';
import { groupConsecutiveToolCalls } from './grouping';
import { isLongResult, parseToolSearchMatches } from './results';

// Of five arguments three are written out, leaving '+2 more'. In the last case the text before the
// emoji takes 58 units and the ellipsis one; the single unit left under the cap of 60 cannot hold
// the emoji's two, so it is dropped whole.
test.each([
  [{ a: 1, b: [1], c: { x: 1, y: 2 }, d: null, e: 'z' }, 'a=1, b=[1 item], c={2 keys}, +2 more'],
  [{}, '{empty}'],
  [{ text: ' a\n\n"b" ', none: null }, 'text="a \\"b\\"", none=null'],
  [{ a: `${'x'.repeat(55)}😀 more` }, `a="${'x'.repeat(55)}…`],
])('the arguments %j read %s', (args, summary) => {
  expect(collapsedSummary(args)).toBe(summary);
});

test('a duration has no unit above minutes', () => {
  // Negative times are clamped to 0, and seconds are rounded down: 59,999 ms is still 59s.
  expect([-5, 999, 1000, 59_999, 3_723_000].map(formatCallElapsed)).toEqual(['0ms', '999ms', '1s', '59s', '62m 3s']);
});

// An unlike third call splits the six into runs of 2, 1 and 3, and only the last reaches the
// threshold.
test.each<[Partial<ToolCallCard>, number[]]>([
  [{}, [6]],
  [{ status: 'error' }, [1, 1, 1, 3]],
  [{ risks: ['destructive'] }, [1, 1, 1, 3]],
  [{ serverId: 'history' }, [1, 1, 1, 3]],
])('six like calls, the third with %j, fold into %j', (third, sizes) => {
  const like = { serverId: 'internal', toolName: 'read', args: {}, status: 'success' } as const;
  const calls = [...'abcdef'].map((callId) => ({ ...like, callId, ...(callId === 'c' && third) }));
  const entries = groupConsecutiveToolCalls(calls);
  expect(entries.map((entry) => (entry.kind === 'group' ? entry.items.length : 1))).toEqual(sizes);
});

test('a result is long beyond four lines or 240 characters', () => {
  // A closing line break counts as the start of a fifth, empty line.
  const results = ['1\n2\n3\n4', '1\n2\n3\n4\n', 'x'.repeat(240), 'x'.repeat(241)];
  expect(results.map(isLongResult)).toEqual([false, true, false, true]);
});

// A list under unlocked wins over tools, and empty names are dropped. toEqual ignores undefined
// fields, so the expected views can leave them out.
test.each([
  ['{"query":"q","unlocked":["a",""],"tools":[{"name":"b"}]}', { query: 'q', names: ['a'] }],
  ['{"tools":[null,{"name":"b"}]}', { names: ['b'] }],
  ['{"tools":[]}', undefined],
  ['plain', undefined],
])('the search result %s', (result, view) => {
  expect(parseToolSearchMatches(result)).toEqual(view);
});

test('the twenty follow-ups that changed last are listed', () => {
  const record = { deliveryMode: 'queue', status: 'delivered', input: [{}, {}], targetAgentRunId: 'run-456789' };
  // The records are built oldest first, so number 24 can lead the list only if they are sorted.
  const records = Array.from({ length: 25 }, (_, n) => ({ ...record, id: `${n}-abcdefgh`, updatedAt: n }) as FollowUp);
  const items = presentFollowUpActivity(records);
  expect(items).toHaveLength(20);
  expect(items[0]).toMatchObject({
    label: 'Queued follow-up delivered',
    detail: '#24-abcde · 2 input items · agent run-4567',
  });
});
