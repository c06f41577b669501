import { randomUUID } from 'node:crypto';
import { EVENT_TYPES, type EventInput, type EventRecord } from '#bridge';
import { prepared } from '#services/db';
import { pushMemoryFallback, withFallback } from './fallback';
import { serializePayload } from './payload';
import { COLUMNS, rowToEvent, toRow } from './rows';

const INSERT_SQL = `INSERT INTO events (${Object.values(COLUMNS)}) VALUES (${Object.values(COLUMNS).map((column) => `@${column}`)})`;

/**
 * Answers the event as it is stored. It joins the caller's transaction and never fails because of storage
 * or of its payload, so a call needs no guard.
 */
export function recordEvent(input: EventInput): EventRecord {
  if (!EVENT_TYPES.includes(input.type)) throw new Error(`recordEvent: unknown event type "${input.type}"`);
  if (!input.actorKind) throw new Error('recordEvent: actorKind is required');
  const { json, redaction } = serializePayload(input.payload, input.redaction);
  const severity = input.severity ?? 'info';
  const row = toRow({ ...input, id: randomUUID(), createdAt: Date.now(), severity, payload: json, redaction });
  const event = rowToEvent(row);
  withFallback(
    (db) => void prepared(db, INSERT_SQL).run(row),
    () => pushMemoryFallback(event),
  );
  return event;
}
