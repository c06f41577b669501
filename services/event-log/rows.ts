/*
 * Translates between an event record and its row in `events`. Both directions walk `COLUMNS`, so a
 * field missing there would be neither written nor read, and `satisfies` makes the compiler demand
 * an entry for each field of a record.
 */
import type { EventRecord, Fields } from '#bridge';
import { parsePayload } from './payload';

/** The column of `events` behind each field of a record. */
export const COLUMNS = {
  id: 'id',
  type: 'type',
  createdAt: 'created_at',
  severity: 'severity',
  conversationId: 'conversation_id',
  projectId: 'project_id',
  workspacePath: 'workspace_path',
  automationId: 'automation_id',
  toolCallId: 'tool_call_id',
  parentEventId: 'parent_event_id',
  correlationId: 'correlation_id',
  actorKind: 'actor_kind',
  actorId: 'actor_id',
  entityKind: 'entity_kind',
  entityId: 'entity_id',
  payload: 'payload_json',
  redaction: 'redaction',
} satisfies Record<keyof EventRecord, string>;

export type EventRow = Fields & { payload_json: string };

/** What is absent becomes NULL. */
export function toRow(event: { [Field in keyof EventRecord]: unknown } & { payload: string }): EventRow {
  // Each column gets a cell, because the insert names them all and better-sqlite3 throws when a
  // named parameter is missing.
  const cells = Object.entries(COLUMNS).map(([field, column]) => [column, event[field as keyof EventRecord] ?? null]);
  return Object.fromEntries(cells);
}

/** What is NULL becomes absent. */
export function rowToEvent(row: EventRow): EventRecord {
  const fields = Object.entries(COLUMNS).map(([field, column]) => [field, row[column]]);
  // `payload` comes last so that the parsed value replaces the one copied from the row.
  return {
    ...Object.fromEntries(fields.filter(([, value]) => value !== null)),
    payload: parsePayload(row.payload_json),
  };
}
