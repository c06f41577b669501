// The log never stops the action it records. What the database does not take is kept in a ring in memory,
// which answers reads while the database is lost and is never written to the table.

import type { EventRecord } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { type Db, getDb, isDbUnavailableError } from '#services/db';

const MEMORY_FALLBACK_CAP = 1000;
const FALLBACK_RETRY_MS = 30_000;

/** `failedAt` is set while the database is lost: when that began, or when it was last probed. */
const fallback = perRun<{ failedAt?: number; ring: EventRecord[] }>(() => ({ ring: [] }));

/** Answers from the database, or from the ring (oldest first) when that is lost or the work fails. */
export function withFallback<T>(inDatabase: (db: Db) => T, inMemory: (ring: readonly EventRecord[]) => T): T {
  try {
    if (dbAvailable()) return inDatabase(getDb());
  } catch (error) {
    activateFallback(error);
  }
  return inMemory(fallback().ring);
}

export function pushMemoryFallback(event: EventRecord): void {
  const { ring } = fallback();
  if (ring.push(event) > MEMORY_FALLBACK_CAP) ring.shift();
}

function dbAvailable(): boolean {
  const state = fallback();
  if (state.failedAt === undefined) return true;
  if (Date.now() - state.failedAt < FALLBACK_RETRY_MS) return false;
  try {
    getDb().prepare('SELECT 1').get();
  } catch {
    state.failedAt = Date.now();
    return false;
  }
  // Opening the database records an event of its own, and that may have ended the outage already.
  if (state.failedAt !== undefined) console.warn('[event-log] database recovered — leaving memory fallback');
  state.failedAt = undefined;
  return true;
}

function activateFallback(error: unknown): void {
  const state = fallback();
  if (!isDbUnavailableError(error)) {
    console.error('[event-log] event write failed (db still active):', errorMessage(error));
  } else if (state.failedAt === undefined) {
    state.failedAt = Date.now();
    console.warn(`[event-log] persistence unavailable, falling back to memory: ${errorMessage(error) || 'unknown'}`);
  }
}
