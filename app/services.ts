import { app, type Off } from '#bridge';
import { getMainWindow } from '#platform';
import { errorMessage, push } from '#services/base';
import {
  backfillSessionsFts,
  destroyArtifactView,
  initializeMemoryStore,
  shutdownMemoryStore,
} from '#services/conversations';
import { closeDb, startBackupRunner, startDebugTrace, startPeriodicCheckpoint } from '#services/db';
import {
  destroyAllBackgroundShells,
  destroyAllMonitors,
  initializeFilterLoader,
  ptyKillAll,
  shutdownFilterLoader,
} from '#services/exec';

let stopPeriodicCheckpoint: Off | undefined;
let stopBackupRunner: Off | undefined;
let stopDebugTrace: Off | undefined;

/** A service that fails to start is absent for this run; the program goes on without it. */
const START_UP_STEPS: [name: string, start: () => unknown][] = [
  ['periodic checkpoint', () => (stopPeriodicCheckpoint = startPeriodicCheckpoint())],
  ['backup runner', () => (stopBackupRunner = startBackupRunner((message) => push(app.onWarning, { message })))],
  ['debug trace', () => (stopDebugTrace = startDebugTrace())],
  ['Snip filter loader', initializeFilterLoader],
];

/**
 * These open the database, which holds up the back end, for seconds with a long history. So they wait until the
 * interface is loaded and has had its first answer.
 */
const STEPS_AFTER_PAGE_START: [name: string, start: () => unknown][] = [
  ['Memory store', initializeMemoryStore],
  ['Sessions FTS backfill', backfillSearch],
];

/** The database closes last: everything before it may still write. */
const RELEASE_STEPS: [name: string, release: () => unknown][] = [
  ['periodic checkpoint', () => stopPeriodicCheckpoint?.()],
  ['backup runner', () => stopBackupRunner?.()],
  ['Snip filter loader', shutdownFilterLoader],
  ['Memory store', shutdownMemoryStore],
  ['artifact view', destroyArtifactView],
  ['terminals', ptyKillAll],
  ['background shells', destroyAllBackgroundShells],
  ['monitors', destroyAllMonitors],
  ['debug trace', () => stopDebugTrace?.()],
  ['database', closeDb],
];

export function startServices(): void {
  runGuarded(START_UP_STEPS, 'init error');
  const off = getMainWindow()?.on('page-started', () => {
    off?.();
    setImmediate(runGuarded, STEPS_AFTER_PAGE_START, 'init error');
  });
}

export function releaseServices(): void {
  runGuarded(RELEASE_STEPS, 'shutdown error');
}

function backfillSearch(): void {
  const { rebuilt, rows } = backfillSessionsFts();
  if (rebuilt) console.log(`[main] sessions FTS backfilled: ${rows} rows`);
}

function runGuarded(steps: [string, () => unknown][], failure: string): void {
  for (const [name, step] of steps) {
    try {
      step();
    } catch (error) {
      console.error(`[main] ${name} ${failure}:`, errorMessage(error));
    }
  }
}
