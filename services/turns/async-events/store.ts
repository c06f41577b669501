// Notices of work that ended outside a task's turn. Each reaches exactly one prompt of that task.

import { randomUUID } from 'node:crypto';
import { type AsyncEvent, chat, type Fields } from '#bridge';
import { perRun } from '#platform';
import { fieldsOf, parseJson, trimmedText } from '#services/base';
import { emitChatEvent } from '#services/conversations';
import { getDb, trackDatabaseLoss } from '#services/db';
import { eventBody, eventTitle } from './prompt-block';

/**
 * What exceeds this number stays pending for a later prompt.
 */
const EVENTS_PER_PROMPT = 20;

type NewAsyncEvent = Pick<AsyncEvent, 'conversationId' | 'kind'> & { payload?: Fields; createdAt?: number };
type AsyncEventRow = Omit<AsyncEvent, 'payload'> & { payload: string };

const INSERT_SQL = `
  INSERT INTO async_events (id, conversation_id, kind, payload_json, created_at)
  VALUES (@id, @conversationId, @kind, @payload, @createdAt)`;

/**
 * Events of the same millisecond keep the order of their insertion through rowid. The aliases give
 * a row the field names of an event, so that just the payload needs converting.
 */
const PENDING_SQL = `
  SELECT id, conversation_id AS conversationId, kind, payload_json AS payload, created_at AS createdAt,
    delivered_at AS deliveredAt
  FROM async_events WHERE conversation_id = ? AND delivered_at IS NULL ORDER BY created_at, rowid LIMIT ?`;

/**
 * The ids travel as one JSON array, so the statement is the same for 1 or 20 of them. Ids of
 * events kept in memory match no row.
 */
const DELIVER_SQL = 'UPDATE async_events SET delivered_at = ? WHERE id IN (SELECT value FROM json_each(?))';

/** The pending events, by id, that came while the database was lost. They are still delivered once it is back. */
const memory = perRun(() => new Map<string, AsyncEvent>());
const database = trackDatabaseLoss('async-events');

export function enqueueAsyncEvent(input: NewAsyncEvent): AsyncEvent {
  const conversationId = trimmedText(input.conversationId);
  if (!conversationId) throw new Error('enqueueAsyncEvent: conversationId required');
  const { kind, payload = {}, createdAt = Date.now() } = input;
  const id = randomUUID();
  const event = { id, conversationId, kind, payload, createdAt, deliveredAt: null };
  // Memory is for a database that cannot be had. An insert that fails, as for an unknown
  // conversation, throws instead, and no notice goes out.
  const db = database.attempt(getDb);
  if (db) db.prepare(INSERT_SQL).run({ ...event, payload: JSON.stringify(payload) });
  else memory().set(id, event);
  const notice = { id, conversationId, kind, title: eventTitle(event), message: eventBody(event), createdAt };
  emitChatEvent(chat.onAsyncEvent, notice);
  return event;
}

/** Oldest first. */
export function listPendingAsyncEvents(conversationId: string, limit = EVENTS_PER_PROMPT): AsyncEvent[] {
  // A limit of 0 becomes 1 and 2.7 becomes 2. SQLite would take a negative LIMIT for no limit at
  // all.
  const count = Math.max(1, Math.floor(limit));
  const rows = database.attempt(getDb)?.prepare<unknown[], AsyncEventRow>(PENDING_SQL).all(conversationId, count) ?? [];
  const unstored = [...memory().values()].filter((event) => event.conversationId === conversationId);
  // The cut comes after the merge: with 20 rows of times 5 to 24 and an unstored event of time 1,
  // that event goes first and 24 has to wait. At equal times the stable sort puts stored events
  // first.
  return [...rows.map(rowToEvent), ...unstored].sort((a, b) => a.createdAt - b.createdAt).slice(0, count);
}

/** Hands over the oldest pending events, which count as delivered from now on. */
export function drainAsyncEventsForPrompt(conversationId: string): AsyncEvent[] {
  const events = listPendingAsyncEvents(conversationId);
  if (events.length === 0) return [];
  const ids = events.map(({ id }) => id);
  const deliveredAt = Date.now();
  // Nothing is awaited between listing and marking, so two drains cannot take the same event. If
  // the update throws, the events in memory are still there for the next drain.
  database.attempt(getDb)?.prepare(DELIVER_SQL).run(deliveredAt, JSON.stringify(ids));
  for (const id of ids) memory().delete(id);
  return events.map((event) => ({ ...event, deliveredAt }));
}

/**
 * Text that cannot be parsed does not cost the event: parseJson then gives undefined, which
 * fieldsOf accepts.
 */
function rowToEvent(row: AsyncEventRow): AsyncEvent {
  const payload = parseJson(row.payload);
  return { ...row, payload: fieldsOf(payload) };
}
