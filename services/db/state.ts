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
