import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { getDb } from './connection';

const RETRY_MS = 30_000;

/** For a store that works in memory while the database is lost, and looks now and then whether it is back. */
export function trackDatabaseOutage(storeName: string) {
  /** `failedAt` is set during an outage: when that began, or when the database was last probed. */
  const outage = perRun<{ failedAt?: number }>(() => ({}));

  function begin(error: unknown): void {
    if (outage().failedAt !== undefined) return;
    outage().failedAt = Date.now();
    console.warn(`[${storeName}] persistence unavailable, falling back to memory: ${errorMessage(error) || 'unknown'}`);
  }

  function isDatabaseUsable(): boolean {
    const state = outage();
    if (state.failedAt === undefined) return true;
    if (Date.now() - state.failedAt < RETRY_MS) return false;
    try {
      getDb().prepare('SELECT 1').get();
    } catch {
      state.failedAt = Date.now();
      return false;
    }
    // Opening the database records an event, and that may have ended the event log's outage already.
    if (state.failedAt !== undefined) console.warn(`[${storeName}] database recovered — leaving memory fallback`);
    state.failedAt = undefined;
    return true;
  }

  return { begin, isDatabaseUsable };
}
