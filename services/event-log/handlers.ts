/*
 * Registers the answers to the list, get and timeline requests of the event log. What arrives is
 * treated as unknown data: a filter is rebuilt from the fields that are recognised before
 * `listEvents` or `listTimeline` sees it, and a thrown error refuses the request.
 */
import { EVENT_SEVERITIES, EVENT_TYPES, type EventFilter, events, type TimelineFilter } from '#bridge';
import { asPositiveInt, asString, fieldsOf, handle } from '#services/base';
import { getEvent, LIST_SCOPES, listEvents, listTimeline, scopeIds, TIMELINE_SCOPES } from './read';

export function registerEventsHandlers(): void {
  handle(events.list, (filter) => listEvents(coerceListFilter(filter)));
  handle(events.get, (id) => {
    if (!asString(id)) throw new Error('id is required');
    const event = getEvent(id);
    if (!event) throw new Error('not found');
    return event;
  });
  handle(events.timeline, (filter) => listTimeline(coerceTimelineFilter(filter)));
}

/** A field of the wrong kind is dropped, not refused. */
function coerceListFilter(sent: unknown): EventFilter {
  const raw = fieldsOf(sent);
  // A `type` with only unknown names becomes an empty list, which sets no condition, so events of
  // every type are listed.
  return {
    ...scopeIds(raw, LIST_SCOPES),
    type: knownValues(raw.type, EVENT_TYPES),
    severity: knownValues(raw.severity, EVENT_SEVERITIES),
    sinceMs: asPositiveInt(raw.sinceMs),
    untilMs: asPositiveInt(raw.untilMs),
    limit: asPositiveInt(raw.limit),
    order: raw.order === 'asc' ? 'asc' : 'desc',
  };
}

function coerceTimelineFilter(sent: unknown): TimelineFilter {
  const raw = fieldsOf(sent);
  const scope = scopeIds(raw, TIMELINE_SCOPES);
  if (!scope) throw new Error(`events:timeline requires exactly one of ${TIMELINE_SCOPES.join(', ')}`);
  return { ...scope, limit: asPositiveInt(raw.limit) };
}

function knownValues<Value>(oneOrMany: unknown, known: readonly Value[]): Value[] {
  // Wrapping and flattening treats one value and a list alike; undefined matches nothing known.
  const given = [oneOrMany].flat();
  return known.filter((value) => given.includes(value));
}
