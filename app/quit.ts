import { desktop, perRun } from '#platform';

const state = perRun(() => ({ isQuittingFromTray: false }));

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
export async function prepareForInstall(): Promise<void> {
  state().isQuittingFromTray = true;
}
