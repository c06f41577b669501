// A quit has three stages: the work in flight is drained, the servers are disconnected, and the services stop. The
// desktop cannot wait for them, so its quit is cancelled, and asked for again when they are over.

import { desktop, perRun } from '#platform';
import { runStep, type Service } from './service-life';

/** What has not ended by then is cut off by the exit: an unseen process must not go on holding the lock. */
const STAGE_LIMITS_MS = { drain: 3000, disconnect: 10_000 };

interface QuitState {
  services: Service[];
  isQuittingFromTray: boolean;
  /** The first two stages, once they have begun. */
  windingDown?: Promise<void>;
  /** Whoever asks to quit once more does not want to wait for the drain. */
  hurry: AbortController;
}

const state = perRun<QuitState>(() => ({ services: [], isQuittingFromTray: false, hurry: new AbortController() }));

export function stopServicesAtQuit(services: Service[]): void {
  const { app } = desktop();
  let stopping: Promise<void> | undefined;
  state().services = services;
  const off = app.on('will-quit', (event) => {
    event.preventDefault();
    if (stopping) state().hurry.abort();
    stopping ??= stopAndQuit();
  });

  async function stopAndQuit(): Promise<void> {
    await windDown();
    for (const service of services) await runStep(service, 'stop');
    off();
    app.quit();
  }
}

/** The stages have begun, and there is no way back. */
export function isQuitting(): boolean {
  return state().windingDown !== undefined;
}

/** From then on a close really closes, also with close-to-tray on. It is never reset. */
export function isQuittingFromTray(): boolean {
  return state().isQuittingFromTray;
}

/** The quit of the tray's entry and of the signals, by which the end of the system's session reaches us too. */
export function quitForGood(): void {
  state().isQuittingFromTray = true;
  desktop().app.quit();
}

/** Awaited before the update service takes over, which starts the installer whether or not our quit has to wait. */
export function prepareForInstall(): Promise<void> {
  state().isQuittingFromTray = true;
  return windDown();
}

function windDown(): Promise<void> {
  const quit = state();
  quit.windingDown ??= runStage('drain', quit.hurry.signal).then(() => runStage('disconnect'));
  return quit.windingDown;
}

/** Begins the step of every service in the order of the list, and then waits for all of them together. */
function runStage(step: keyof typeof STAGE_LIMITS_MS, hurry?: AbortSignal): Promise<void> {
  const limitMs = STAGE_LIMITS_MS[step];
  return new Promise((resolve) => {
    const timer = setTimeout(() => {
      console.error(
        `[main] Shutdown ${step} exceeded ${limitMs} ms; unfinished operations will be interrupted by exit`,
      );
      resolve();
    }, limitMs);
    const end = () => {
      clearTimeout(timer);
      resolve();
    };
    hurry?.addEventListener('abort', end);
    void Promise.all(state().services.map((service) => runStep(service, step))).then(end);
  });
}
