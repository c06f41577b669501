// Counts over the events of one task, given oldest first.

import type { EventRecord, EventType, WorldModelTally } from '#bridge';

export function ofType(events: EventRecord[], ...types: EventType[]): EventRecord[] {
  return events.filter(({ type }) => types.includes(type));
}

/** How many turns began more model requests than they ended. */
export function countOpenCorrelations(events: EventRecord[]): number {
  const open = new Map<string, number>();
  const requests = ofType(events, 'model.request.started', 'model.request.completed', 'model.request.failed');
  for (const { type, correlationId } of requests) {
    if (!correlationId) continue;
    // An end whose start lies before the events that were read must not make up for a later start.
    open.set(correlationId, Math.max(0, (open.get(correlationId) ?? 0) + (type === 'model.request.started' ? 1 : -1)));
  }
  return [...open.values()].filter((count) => count > 0).length;
}

export function tallyWorldModelEvents(events: EventRecord[]): WorldModelTally {
  const checks = ofType(events, 'world_model.followthrough').map(({ payload }) => payload);
  const goals = checks.map(({ goals }) => goals).findLast((count) => typeof count === 'number') ?? 0;
  const unmet = checks.at(-1)?.unmet;
  const goalsUnmet = typeof unmet === 'number' ? unmet : 0;
  return {
    verdicts: ofType(events, 'world_model.verdict').length,
    repairs: ofType(events, 'world_model.repair').length,
    downgrades: ofType(events, 'world_model.downgrade').length,
    followThroughContinues: checks.filter(({ phase }) => phase === 'continue').length,
    followThroughExhausted: checks.filter(({ phase }) => phase === 'exhausted').length,
    goalsMet: Math.max(0, goals - goalsUnmet),
    goalsUnmet,
  };
}
