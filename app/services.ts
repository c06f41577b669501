import { app } from '#bridge';
import { push } from '#services/base';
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
import { startQuestions } from '#services/tools';
import { recoverTurnControlOnStartup } from '#services/turns';
import { type Service, withStopper } from './service-life';
import { registerGlobalShortcuts } from './shortcuts';
import { destroyTray, initializeTray } from './tray';
import { initializeUpdater } from './updater';

/** Started in this order, and stopped in it too. The database closes last: everything before it may still write. */
export const SERVICES: Service[] = [
  withStopper('periodic checkpoint', startPeriodicCheckpoint),
  withStopper('backup runner', () => startBackupRunner((message) => push(app.onWarning, { message }))),
  { name: 'Snip filter loader', start: initializeFilterLoader, stop: shutdownFilterLoader },
  { name: 'turn recovery', opensDatabase: true, start: recoverTurnControlOnStartup },
  { name: 'Memory store', opensDatabase: true, start: initializeMemoryStore, stop: shutdownMemoryStore },
  { name: 'Sessions FTS backfill', opensDatabase: true, start: backfillSearch },
  withStopper('questions', startQuestions),
  { name: 'artifact view', stop: destroyArtifactView },
  // Nothing waits for these three: a desktop can be slow to answer, or ask the user first.
  { name: 'tray', start: () => void initializeTray(), stop: destroyTray },
  { name: 'global shortcuts', start: () => void registerGlobalShortcuts() },
  { name: 'updater', start: () => void initializeUpdater() },
  { name: 'terminals', stop: ptyKillAll },
  { name: 'background shells', stop: destroyAllBackgroundShells },
  { name: 'monitors', stop: destroyAllMonitors },
  withStopper('debug trace', startDebugTrace),
  { name: 'database', stop: () => closeDb() },
];

function backfillSearch(): void {
  const { rebuilt, rows } = backfillSessionsFts();
  if (rebuilt) console.log(`[main] sessions FTS backfilled: ${rows} rows`);
}
