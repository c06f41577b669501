// The log never stops the action it records. What the database does not take is kept in a ring in memory,
// which answers reads while the database is lost and is never written to the table.

import type { EventRecord } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { type Db, getDb, trackDatabaseOutage } from '#services/db';

const MEMORY_FALLBACK_CAP = 1000;

const database = trackDatabaseOutage('event-log');
const ring = perRun<EventRecord[]>(() => []);

/** Answers from the database, or from the ring (oldest first) when that is lost or the work fails. */
export function withFallback<T>(inDatabase: (db: Db) => T, inMemory: (ring: readonly EventRecord[]) => T): T {
  try {
    return database.attempt(
      () => inDatabase(getDb()),
      () => inMemory(ring()),
    );
  } catch (error) {
    console.error('[event-log] event write failed (db still active):', errorMessage(error));
    return inMemory(ring());
  }
}

export function pushMemoryFallback(event: EventRecord): void {
  if (ring().push(event) > MEMORY_FALLBACK_CAP) ring().shift();
}
