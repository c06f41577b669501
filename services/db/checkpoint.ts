import type { CheckpointResult, Off } from '#bridge';
import { perRun } from '#platform';
import { reportEvent } from '#services/base';
import { isMaintenanceRunning } from './maintenance-queue';
import { BUSY_TIMEOUT_MS, type Db } from './sqlite';
import { dbState } from './state';

const DEFAULT_CHECKPOINT_INTERVAL_MS = 5 * 60_000;

const periodic = perRun<{ timer?: NodeJS.Timeout }>(() => ({}));

/** Moves the WAL into the database file and empties it. Does not open the database. */
export function checkpoint(): CheckpointResult {
  const { db } = dbState();
  if (!db) return { ok: false, pagesInWal: 0, pagesCheckpointed: 0, durationMs: 0 };
  const start = performance.now();
  const { busy, log, checkpointed } = truncateWal(db);
  const durationMs = Math.round(performance.now() - start);
  const result = { ok: busy === 0, pagesInWal: log, pagesCheckpointed: checkpointed, durationMs };
  reportEvent({
    type: 'persistence.checkpoint',
    actorKind: 'system',
    severity: result.ok ? 'info' : 'warning',
    payload: result,
  });
  return result;
}

/** Never waits for a reader, such as a backup: the whole back end would stand still for the busy time-out. */
function truncateWal(db: Db) {
  db.pragma('busy_timeout = 0');
  try {
    const [row] = db.pragma('wal_checkpoint(TRUNCATE)') as { busy: number; log: number; checkpointed: number }[];
    return row ?? { busy: 1, log: 0, checkpointed: 0 };
  } finally {
    db.pragma(`busy_timeout = ${BUSY_TIMEOUT_MS}`);
  }
}

/** The timer outlives the connection, so checkpoints go on after a restore or any other reopening. */
export function startPeriodicCheckpoint(intervalMs = DEFAULT_CHECKPOINT_INTERVAL_MS): Off {
  const running = periodic();
  if (!running.timer && !(Number.isFinite(intervalMs) && intervalMs > 0)) {
    throw new Error(`startPeriodicCheckpoint: invalid intervalMs ${intervalMs}`);
  }
  running.timer ??= setInterval(periodicCheckpoint, intervalMs).unref();
  const { timer } = running;
  return () => {
    clearInterval(timer);
    if (running.timer === timer) running.timer = undefined;
  };
}

function periodicCheckpoint(): void {
  const state = dbState();
  if (!state.db || state.readOnly || isMaintenanceRunning()) return;
  try {
    state.lastCheckpoint = checkpoint();
  } catch (error) {
    console.warn('[db] periodic checkpoint failed:', error);
  }
}

/** The result of the latest periodic checkpoint; forced ones do not count. */
export function getLastCheckpointResult(): CheckpointResult | null {
  return dbState().lastCheckpoint;
}
