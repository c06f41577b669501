import type { Off } from '#bridge';
import type { App, AppWindow, Desktop } from './contract';

export type * from './contract';
export { FIRST_WINDOW } from './first-window';
export { revealWindow } from './reveal';

export class DesktopNotReadyError extends Error {
  override name = 'DesktopNotReadyError';
  constructor() {
    super('the desktop layer is not started');
  }
}

let installed: Desktop | undefined;

/** The composition root installs the real desktop, a test its fake. */
export function installDesktop(next: Desktop | undefined): void {
  installed = next;
}

export function desktop(): Desktop {
  if (!installed) throw new DesktopNotReadyError();
  return installed;
}

/** The window that has the bridge, or null while there is none. */
export function getMainWindow(): AppWindow | null {
  return installed?.windows.main() ?? null;
}

/** Called for every freshly loaded page, also in a main window created later: the moment to send again what waits. */
export function onPageStarted(listener: () => void): Off {
  return desktop().windows.onPageStarted(listener);
}

/** State that lasts for one run of the program. Another desktop is another run, so every test starts afresh. */
export function perRun<State>(initial: () => State): () => State {
  let run: { app?: App; state: State } | undefined;
  return () => {
    if (!run || run.app !== installed?.app) run = { app: installed?.app, state: initial() };
    return run.state;
  };
}
