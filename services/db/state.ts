import type { CheckpointResult, IntegrityResult } from '#bridge';
import { perRun } from '#platform';
import { userDataPath } from '#services/base';
import type { Db } from './sqlite';

interface DbState {
  /** The shared connection, while it is open. */
  db?: Db;
  /** How often it has been opened with success. */
  opens: number;
  readOnly: boolean;
  closedForGood: boolean;
  lastCheckpoint: CheckpointResult | null;
  lastIntegrity: IntegrityResult | null;
}

export const dbState = perRun<DbState>(() => ({
  opens: 0,
  readOnly: false,
  closedForGood: false,
  lastCheckpoint: null,
  lastIntegrity: null,
}));

export function dbPath(): string {
  return userDataPath('oskavel.db');
}

/**
 * Lets a store remember that it has lost the database. That ends when the database is next opened, as after a
 * restore or once the keyring is unlocked: whatever the store went on keeping in memory would be gone at exit.
 */
export function trackDatabaseLoss() {
  const lost = perRun(() => ({ afterOpens: -1 }));
  return {
    isLost: () => lost().afterOpens === dbState().opens,
    markLost(): void {
      lost().afterOpens = dbState().opens;
    },
  };
}
