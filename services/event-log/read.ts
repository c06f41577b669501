import type { EventFilter, EventRecord, TimelineFilter } from '#bridge';
import { asPositiveInt, asString } from '#services/base';
import { withFallback } from './fallback';
import { COLUMNS, type EventRow, rowToEvent } from './rows';

const DEFAULT_LIST_LIMIT = 200;
const DEFAULT_TIMELINE_LIMIT = 500;
const MAX_LIST_LIMIT = 1000;

export const TIMELINE_SCOPES = [
  'conversationId',
  'projectId',
  'workspacePath',
  'correlationId',
  'automationId',
] as const;
export const LIST_SCOPES = [...TIMELINE_SCOPES, 'toolCallId'] as const;

/** One condition of a filter in two forms: SQL for the table, and a test for the events kept in memory. */
interface Condition {
  sql: string;
  values: unknown[];
  matches(event: EventRecord): boolean;
}

export function getEvent(id: string): EventRecord | null {
  return selectEvents([oneOf('id', [id])], 'asc', 1)[0] ?? null;
}

export function listEvents(filter: EventFilter = {}): EventRecord[] {
  const limit = Math.min(asPositiveInt(filter.limit) ?? DEFAULT_LIST_LIMIT, MAX_LIST_LIMIT);
  return selectEvents(conditionsOf(filter), filter.order === 'asc' ? 'asc' : 'desc', limit);
}

/** Oldest first, so a scope with more events than the limit gives its oldest. */
export function listTimeline(filter: TimelineFilter): EventRecord[] {
  const scope = scopeIds(filter, TIMELINE_SCOPES);
  if (!scope) throw new Error(`listTimeline: at least one of ${TIMELINE_SCOPES.join(', ')} is required`);
  return listEvents({ ...scope, order: 'asc', limit: filter.limit ?? DEFAULT_TIMELINE_LIMIT });
}

/** Those of the named ids that are texts and not empty, or undefined when there is none. */
export function scopeIds<Name extends string>(filter: { [Id in NoInfer<Name>]?: unknown }, names: readonly Name[]) {
  const ids = names.filter((name) => asString(filter[name])).map((name) => [name, filter[name]]);
  return ids.length > 0 ? (Object.fromEntries(ids) as { [Id in Name]?: string }) : undefined;
}

function selectEvents(conditions: Condition[], order: 'asc' | 'desc', limit: number): EventRecord[] {
  const where = conditions.map(({ sql }) => sql).join(' AND ') || 'true';
  // Events of one millisecond are common; the rowid keeps them in the order they were recorded.
  const sql = `SELECT * FROM events WHERE ${where} ORDER BY created_at ${order}, rowid ${order} LIMIT ?`;
  const values = [...conditions.flatMap(({ values }) => values), limit];
  return withFallback(
    (db) => db.prepare<unknown[], EventRow>(sql).all(values).map(rowToEvent),
    (ring) =>
      ring
        .filter((event) => conditions.every(({ matches }) => matches(event)))
        .sort((a, b) => (order === 'asc' ? a.createdAt - b.createdAt : b.createdAt - a.createdAt))
        .slice(0, limit),
  );
}

function conditionsOf(filter: EventFilter): Condition[] {
  const conditions = (['type', 'severity', ...LIST_SCOPES] as const)
    .map((field) => oneOf(field, [filter[field] || []].flat()))
    .filter(({ values }) => values.length > 0);
  const { sinceMs, untilMs } = filter;
  if (typeof sinceMs === 'number') {
    conditions.push({ sql: 'created_at >= ?', values: [sinceMs], matches: (event) => event.createdAt >= sinceMs });
  }
  if (typeof untilMs === 'number') {
    conditions.push({ sql: 'created_at <= ?', values: [untilMs], matches: (event) => event.createdAt <= untilMs });
  }
  return conditions;
}

function oneOf(field: keyof EventRecord, values: unknown[]): Condition {
  const sql = `${COLUMNS[field]} IN (${values.map(() => '?')})`;
  return { sql, values, matches: (event) => values.includes(event[field]) };
}
