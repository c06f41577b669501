import { setFlagsFromString } from 'node:v8';
import { type App, type Desktop, installDesktop } from '#platform';
import { createDesktop } from '#platform/desktop';
import { errorMessage } from '#services/base';
import { flushTrace, trace } from '#services/db';
import { openWindows, revealMainWindow } from './main-window';
import { guardProcess } from './process-guards';
import { isQuitting, quitForGood, stopServicesAtQuit } from './quit';
import { registerAllIpcHandlers } from './request-families';
import { startServices } from './service-life';
import { SERVICES } from './services';
import { registerShellHandlers } from './shell-handlers';
import { fillSlots } from './slots';
import { registerTools } from './tool-catalogue';
import { leaveUnfitWorkingDirectory } from './working-directory';

const ARTIFACT_POLICY = "default-src 'self' 'unsafe-inline' 'unsafe-eval'; connect-src 'none'; img-src 'self' data:;";

/** Brings the whole program up. When that fails, the process ends: it must not sit there unseen, holding the lock. */
export async function startApplication(layer: Desktop = createDesktop()): Promise<void> {
  const { app } = layer;
  installDesktop(layer);
  try {
    if (!(await app.singleInstance())) app.exit(0);
    guardProcess();
    leaveUnfitWorkingDirectory(app);
    await app.start({ interactive: true });
    await becomeReady(layer);
  } catch (error) {
    console.error('[main] Oskavel cannot start:', errorMessage(error));
    app.exit(1);
  }
}

/** Does not pause before the services start, so that no request arrives before its handler. */
async function becomeReady({ app, network }: Desktop): Promise<void> {
  network.addHeaders('oskavel-artifact', { 'Content-Security-Policy': ARTIFACT_POLICY });
  followLifecycle(app);
  // Before anything that may open the database: when that fails, the window is there to say so.
  openWindows();
  fillSlots();
  registerTools();
  registerShellHandlers();
  registerAllIpcHandlers();
  await startServices(SERVICES, isQuitting);
  limitHeapGrowth();
  traceBootAndQuit(app);
}

/**
 * Otherwise V8 lets garbage fill a multiple of the memory in use before it clears the whole heap, and keeps that space.
 * Any earlier, this would cost the start 30 ms: once a flag has changed, Node compiles more of its own code anew.
 */
function limitHeapGrowth(): void {
  setFlagsFromString('--heap-growing-percent=50');
}

function traceBootAndQuit(app: App): void {
  const { version, runtimeVersion } = app;
  trace('main.boot', {
    version,
    runtimeVersion,
    platform: process.platform,
    arch: process.arch,
    userData: app.path('userData'),
  });
  app.on('before-quit', () => {
    trace('main.before-quit');
    flushTrace();
  });
}

function followLifecycle(app: App): void {
  app.on('second-instance', (event) => (isQuitting() ? event.preventDefault() : revealMainWindow()));
  app.on('activate', () => isQuitting() || revealMainWindow());
  if (process.platform !== 'darwin') app.on('window-all-closed', app.quit);
  // Under npm one Ctrl+C arrives twice, and a second quit would cut the drain short.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => isQuitting() || quitForGood());
  stopServicesAtQuit(SERVICES);
}
