/*
 * Lists the long-lived parts of the back end, each with the steps it needs at the start and at a
 * quit. The runner makes two passes at the start: entries without opensDatabase go first, the
 * others follow once a page has started or the wait is over, so the list's order holds within each
 * group. In a quit, the drains are begun in this order and awaited together, then the disconnects
 * likewise; the stops run one by one. An entry without a start is here for the quit alone. Starts
 * marked void are not waited for.
 */
import { app } from '#bridge';
import { recoverAgentRuns, shutdownAgentWork } from '#services/agents';
import { push } from '#services/base';
import {
  backfillSessionsFts,
  destroyArtifactView,
  initializeMemoryStore,
  shutdownMemoryStore,
} from '#services/conversations';
import { closeDbForGood, startBackupRunner, startDebugTrace, startPeriodicCheckpoint } from '#services/db';
import {
  destroyAllBackgroundShells,
  destroyAllMonitors,
  initializeFilterLoader,
  ptyKillAll,
  runStarter,
  shutdownFilterLoader,
} from '#services/exec';
import {
  ensureNodeReplDefaultServer,
  initializePluginLoader,
  initializeSkillLoader,
  initializeSlashCommandLoader,
  mcpManager,
  shutdownPluginLoader,
  shutdownSkillLoader,
  shutdownSlashCommandLoader,
} from '#services/extensions';
import { shutdownReviewWatcher } from '#services/git';
import {
  cancelAllResearchRuns,
  getEmbeddingsService,
  interruptIngests,
  recoverIngests,
  startVectorBackfill,
} from '#services/knowledge';
import {
  abortAllLoopIterations,
  getInFlightLoopWork,
  getInFlightWakeupWork,
  startAutomations,
  startLoopController,
  startLoopWakeups,
  stopAutomations,
  stopLoopController,
  stopLoopWakeups,
} from '#services/loops';
import {
  fireHooks,
  getAskUserRuntime,
  permissionsService,
  startQuestions,
  stopIdleScriptThreads,
} from '#services/tools';
import { recoverTurnControlOnStartup, turnRuntimeRegistry } from '#services/turns';
import { destroyAllTabs } from '#services/web';
import { type Service, withStopper } from './service-life';
import { registerGlobalShortcuts } from './shortcuts';
import { scheduleSweeps } from './sweeps';
import { destroyTray, initializeTray } from './tray';
import { initializeUpdater } from './updater';

/** The order of the start, and of each stage of a quit. The database closes last: all before it may still write. */
export const SERVICES: Service[] = [
  withStopper('periodic checkpoint', startPeriodicCheckpoint),
  withStopper('backup runner', () => startBackupRunner((message) => push(app.onWarning, { message }))),
  withStopper('sweeps', scheduleSweeps),
  { name: 'Skill loader', start: initializeSkillLoader, stop: shutdownSkillLoader },
  { name: 'Plugin loader', start: initializePluginLoader, stop: shutdownPluginLoader },
  { name: 'Snip filter loader', start: initializeFilterLoader, stop: shutdownFilterLoader },
  { name: 'turn recovery', opensDatabase: true, start: recoverTurnControlOnStartup },
  { name: 'agent run recovery', opensDatabase: true, start: recoverAgentRuns },
  { name: 'Memory store', opensDatabase: true, start: initializeMemoryStore, stop: shutdownMemoryStore },
  { name: 'Sessions FTS backfill', opensDatabase: true, start: backfillSearch },
  { name: 'Slash-command loader', start: initializeSlashCommandLoader, stop: shutdownSlashCommandLoader },
  { name: 'hooks', opensDatabase: true, start: () => void fireHooks('sessionStart') },
  { name: 'automations', opensDatabase: true, start: startAutomations, drain: stopAutomations },
  { name: 'loop wake-ups', opensDatabase: true, start: startLoopWakeups, drain: drainWakeups },
  // Before the turns: an iteration has to learn that it is a quit that ends its turn.
  { name: 'loop controller', opensDatabase: true, start: startLoopController, drain: drainLoops },
  { name: 'MCP', opensDatabase: true, start: ensureNodeReplDefaultServer, disconnect: mcpManager.shutdown },
  // The turns first: one that is not aborted yet would take the denial for the user's answer, and go on.
  { name: 'turns', drain: turnRuntimeRegistry.shutdown },
  { name: 'agent work', drain: shutdownAgentWork },
  { name: 'research', drain: cancelAllResearchRuns },
  { name: 'approvals', drain: permissionsService.cancelAllPending },
  { ...withStopper('questions', startQuestions), drain: () => getAskUserRuntime().cancelAll() },
  { name: 'ingests', opensDatabase: true, start: () => void recoverIngests(), drain: interruptIngests },
  { ...withStopper('vector backfill', startVectorBackfill), opensDatabase: true },
  { name: 'embeddings', stop: () => getEmbeddingsService().dispose() },
  { name: 'artifact view', stop: destroyArtifactView },
  // Nothing waits for these three: a desktop can be slow to answer, or ask the user first.
  { name: 'tray', start: () => void initializeTray(), stop: destroyTray },
  { name: 'global shortcuts', start: () => void registerGlobalShortcuts() },
  { name: 'updater', start: () => void initializeUpdater() },
  { name: 'terminals', stop: ptyKillAll },
  { name: 'browser tabs', stop: destroyAllTabs },
  withStopper('starter', runStarter),
  { name: 'background shells', stop: destroyAllBackgroundShells },
  { name: 'monitors', stop: destroyAllMonitors },
  { name: 'review watcher', stop: shutdownReviewWatcher },
  { name: 'script threads', stop: stopIdleScriptThreads },
  withStopper('debug trace', startDebugTrace),
  { name: 'database', stop: closeDbForGood },
];

/**
 * The wake-ups are stopped before the work in flight is asked for, so that none is added behind
 * the answer. The drain stage waits for the returned promise, up to its limit; null means there is
 * nothing to wait for, and the step ends at once.
 */
function drainWakeups(): Promise<void> | null {
  stopLoopWakeups();
  return getInFlightWakeupWork();
}

/**
 * Works like drainWakeups, but also aborts the iterations that are running, so the stage waits for
 * them to wind up and not for their full work. There is no await between the calls: the loops are
 * stopped and aborted before the drain of the turns, further down the list, is even called.
 */
function drainLoops(): Promise<void> | null {
  stopLoopController();
  // After the controller has stopped, so that no new iteration slips in behind the abort.
  abortAllLoopIterations();
  return getInFlightLoopWork();
}

/**
 * Runs synchronously, so the database entries behind it, from the hooks on, wait until it is done.
 * If it throws, the runner logs the error under the entry's name and goes on with the next one.
 */
function backfillSearch(): void {
  const { rebuilt, rows } = backfillSessionsFts();
  // Stays silent when nothing had to be rebuilt.
  if (rebuilt) console.log(`[main] sessions FTS backfilled: ${rows} rows`);
}
