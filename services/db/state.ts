import type { CheckpointResult, IntegrityResult } from '#bridge';
import { perRun } from '#platform';
import type { Db } from './sqlite';

interface DbState {
  /** The shared connection, while it is open. */
  db?: Db;
  readOnly: boolean;
  lastCheckpoint: CheckpointResult | null;
  lastIntegrity: IntegrityResult | null;
}

export const dbState = perRun<DbState>(() => ({ readOnly: false, lastCheckpoint: null, lastIntegrity: null }));
