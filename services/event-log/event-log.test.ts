/*
 * Checks the event log through its own functions and through its registered requests, on a fake
 * clock that `record` moves. A test settles its storage before its first event: a folder in the
 * place of the database file forces the memory ring, otherwise the table is used. The same filter
 * cases run against both, since each condition exists once as SQL and once as a test in memory.
 */
import { mkdirSync, rmdirSync } from 'node:fs';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { type EventFilter, type EventInput, events } from '#bridge';
import { dbPath, getDb, setPersistenceReadOnlyMode, transaction } from '#services/db';
import { useDatabase } from '#tests/database';
import { registerEventsHandlers } from './handlers';
import { getEvent, listEvents, listTimeline } from './read';
import { recordEvent } from './record';

const desktop = useDatabase();
beforeEach(() => void vi.useFakeTimers({ now: 0 }));

/**
 * One millisecond passes before each event, so the nth event of a test has createdAt n unless the
 * test moves the clock itself.
 */
function record(input: Partial<EventInput> = {}) {
  vi.advanceTimersByTime(1);
  return recordEvent({ type: 'chat.error', actorKind: 'system', ...input });
}

/**
 * Events without an entityId drop out, because flatMap flattens the empty array away.
 */
const entities = (filter?: EventFilter) => listEvents(filter).flatMap(({ entityId }) => entityId ?? []);
/**
 * SQLite cannot open a folder as its file. This has to come before the database is created, as
 * mkdirSync throws on a path that exists.
 */
const blockDatabase = () => mkdirSync(dbPath());

test('an event is read back as it was answered', () => {
  // The null projectId is absent from the answer, and the array comes back under `value`, since a
  // payload is read as a record.
  const event = record({ conversationId: 'c', projectId: null, actorId: 'a', payload: [1] });
  expect(event).toStrictEqual({
    id: expect.any(String),
    type: 'chat.error',
    createdAt: 1,
    severity: 'info',
    conversationId: 'c',
    actorKind: 'system',
    actorId: 'a',
    payload: { value: [1] },
    redaction: 'metadata',
  });
  expect(getEvent(event.id)).toStrictEqual(event);
  getDb().exec("UPDATE events SET payload_json = '{'");
  expect(getEvent(event.id)?.payload).toEqual({ _parseError: true });
});

test("faults of the caller raise, and an event is undone with its caller's transaction", () => {
  expect(() => record({ type: 'chat.Error' as never })).toThrow('recordEvent: unknown event type "chat.Error"');
  // The first event is already written when the second one throws, so the empty list below shows
  // the rollback.
  expect(() => transaction(() => [record(), record({ actorKind: '' })])).toThrow('actorKind is required');
  expect(listEvents({ type: 'chat.error' })).toEqual([]);
});

test.each([
  ['the table', getDb],
  ['memory', blockDatabase],
])('filters, order and limits in %s', (_, prepare) => {
  prepare();
  record({ entityId: 'a', conversationId: 'c', projectId: 'p' });
  record({ entityId: 'b', conversationId: 'c', severity: 'error', toolCallId: 't' });
  const last = record({ entityId: 'c', type: 'task.deleted', projectId: 'p' });
  // Events a, b and c stand at 1, 2 and 3 ms. An empty list, an empty text and a limit of 0 count
  // as not given, while `untilMs: 0` is a real bound that finds nothing. A limit of 2.7 becomes 2.
  const cases: [EventFilter, string][] = [
    [{ type: [], conversationId: '', limit: 0 }, 'cba'],
    [{ type: ['chat.error', 'chat.cancelled'], order: 'asc' }, 'ab'],
    [{ severity: 'error', toolCallId: 't' }, 'b'],
    [{ conversationId: 'c', projectId: 'p' }, 'a'],
    [{ sinceMs: 2, untilMs: 2 }, 'b'],
    [{ untilMs: 0 }, ''],
    [{ limit: 2.7 }, 'cb'],
  ];
  expect(cases.map(([filter]) => [filter, entities(filter).join('')])).toEqual(cases);
  expect([getEvent(last.id), getEvent('unknown')]).toEqual([last, null]);
  expect(listTimeline({ projectId: 'p', limit: 1 })).toMatchObject([{ entityId: 'a' }]);
  expect(() => listTimeline({ projectId: '' })).toThrow('at least one of');
});

test('while the database is lost the newest 1000 events are kept, and it is probed every 30 s', () => {
  const warn = vi.spyOn(console, 'warn');
  blockDatabase();
  // 1001 events enter a ring of 1000, which pushes out event 0.
  for (let i = 0; i <= 1000; i++) record({ entityId: `${i}` });
  const kept = entities({ limit: 5000 });
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([1000, '1000', '1']);

  vi.advanceTimersByTime(30_000);
  record({ entityId: 'failed probe' });
  rmdirSync(dbPath());
  // The failed probe ran at 31,002 ms. `too early` falls at 61,001, one millisecond short of 30 s
  // later, and `back` at 61,002 is the event that tries the database again.
  vi.advanceTimersByTime(29_998);
  record({ entityId: 'too early' });
  record({ entityId: 'back' });
  expect(entities()).toEqual(['back']);
  // The failed probe adds no warning: one line marks the loss and one the return.
  expect(warn.mock.calls.map(([line]) => line)).toEqual([
    expect.stringContaining('persistence unavailable, falling back to memory: '),
    '[event-log] database recovered — leaving memory fallback',
  ]);
});

test('a read-only database refuses events without hiding those it has', () => {
  record({ entityId: 'stored' });
  setPersistenceReadOnlyMode(true);
  record({ entityId: 'refused' });
  expect(entities()).toEqual(['stored']);
});

describe('requests', () => {
  beforeEach(() => registerEventsHandlers());

  test('what is malformed in a filter is dropped, and the limits hold', async () => {
    transaction(() => Array.from({ length: 1001 }, () => record({ conversationId: 'c' })));
    const last = record({ type: 'task.deleted' });
    const list = (filter: unknown) => desktop.call(events.list, filter as EventFilter);
    const malformed = { type: ['nope'], severity: 'debug', order: 'ASC', limit: -3, untilMs: '1', projectId: 5 };
    // Nothing usable is left of these three filters, so each gives the default of 200 events,
    // newest first.
    for (const filter of [undefined, 'text', malformed]) {
      const listed = await list(filter);
      expect([listed.length, listed[0]]).toEqual([200, last]);
    }
    expect(await list({ type: ['task.deleted', 'nope'] })).toEqual([last]);
    expect(await list({ limit: 5000 })).toHaveLength(1000);
    // The limit of 0 gives way to the default of 500, counted from the oldest event.
    const timeline = await desktop.call(events.timeline, { conversationId: 'c', limit: 0 });
    expect([timeline.length, timeline[0]?.createdAt]).toEqual([500, 1]);
  });

  test('a missing id or scope is refused', async () => {
    const event = record();
    expect(await desktop.call(events.get, event.id)).toEqual(event);
    await expect(desktop.call(events.get, '')).rejects.toThrow('id is required');
    await expect(desktop.call(events.get, 'unknown')).rejects.toThrow('not found');
    await expect(desktop.call(events.timeline, { toolCallId: 't' } as never)).rejects.toThrow(
      'events:timeline requires exactly one of conversationId, projectId, workspacePath, correlationId, automationId',
    );
  });
});
