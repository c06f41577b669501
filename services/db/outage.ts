// How a store notices that the database is lost, and goes on in memory until it is back.

import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { getDb } from './connection';
import { isDbUnavailableError } from './errors';
import { dbState } from './state';

const RETRY_MS = 30_000;

/**
 * The loss ends when the database is next opened, as after a restore or once the keyring is unlocked: whatever the
 * store went on keeping in memory would be gone at exit. `part` is what the warning calls unavailable.
 */
export function trackDatabaseLoss(storeName: string, part?: string) {
  const lost = perRun(() => ({ afterOpens: -1 }));
  const isLost = () => lost().afterOpens === dbState().opens;

  function markLost(): void {
    lost().afterOpens = dbState().opens;
  }

  return { isLost, attempt: attemptUnless(isLost, markLost, storeName, part) };
}

/** The same, for a store that also looks now and then whether the database is back. */
export function trackDatabaseOutage(storeName: string) {
  /** `failedAt` is set during an outage: when that began, or when the database was last probed. */
  const outage = perRun<{ failedAt?: number }>(() => ({}));

  function markLost(): void {
    outage().failedAt = Date.now();
  }

  function isLost(): boolean {
    const state = outage();
    if (state.failedAt === undefined) return false;
    if (Date.now() - state.failedAt < RETRY_MS) return true;
    try {
      getDb().prepare('SELECT 1').get();
    } catch {
      markLost();
      return true;
    }
    // Opening the database records an event, and that may have ended the event log's outage already.
    if (state.failedAt !== undefined) console.warn(`[${storeName}] database recovered — leaving memory fallback`);
    state.failedAt = undefined;
    return false;
  }

  return { attempt: attemptUnless(isLost, markLost, storeName) };
}

interface Attempt {
  /** Undefined when the database is lost, or turns out to be. Any other failure is thrown. */
  <T>(inDatabase: () => T): T | undefined;
  /** Then `inMemory` answers. */
  <T>(inDatabase: () => T, inMemory: () => T): T;
}

function attemptUnless(isLost: () => boolean, markLost: () => void, storeName: string, part = 'persistence'): Attempt {
  return <T>(inDatabase: () => T, inMemory?: () => T) => {
    try {
      if (!isLost()) return inDatabase();
    } catch (error) {
      if (!isDbUnavailableError(error)) throw error;
      const reason = errorMessage(error) || 'unknown';
      // Opening the database records an event, so the event log may have met the same loss within this attempt.
      if (!isLost()) console.warn(`[${storeName}] ${part} unavailable, falling back to memory: ${reason}`);
      markLost();
    }
    return inMemory?.() as T;
  };
}
