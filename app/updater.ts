/*
 * Connects the platform's update service to the bridge, in packaged builds only. The background
 * check subscribes to the service's events and pushes what it finds, while its errors are merely
 * logged. A requested check lets its error reach the asker and adds no listeners, so with the
 * automatic check off it pushes nothing.
 */
import { update } from '#bridge';
import { desktop } from '#platform';
import { errorMessage, handle, push } from '#services/base';
import { readSetting } from '#services/settings';
import { prepareForInstall } from './quit';

export function registerUpdateHandlers(): void {
  handle(update.restart, quitAndInstall);
  handle(update.check, checkNow);
}

/** Resolves when the check at start-up is over, or was skipped. */
export async function initializeUpdater(): Promise<void> {
  const { app, updater } = desktop();
  if (!app.isPackaged || !readSetting('autoCheckUpdates')) return;
  try {
    updater.configure({ autoDownload: true, installOnQuit: true });
    // The listeners are attached before the check, so that an event raised while it runs is not
    // lost.
    updater.on('available', ({ version = null, releaseDate = null, releaseNotes: notes }) => {
      push(update.onAvailable, { version, releaseDate, releaseNotes: typeof notes === 'string' ? notes : null });
    });
    updater.on('downloaded', ({ version = null }) => push(update.onDownloaded, { version }));
    updater.on('error', (error) => {
      console.warn('[updater] background check error (suppressed from UI):', errorMessage(error) || error);
    });
    await updater.check({ notify: true });
  } catch (error) {
    console.error('[updater] initialization failed:', errorMessage(error));
  }
}

async function quitAndInstall(): Promise<void> {
  const { app, updater } = desktop();
  if (!app.isPackaged) return;
  try {
    // Awaited first, because the next call ends the program and the services must have wound down
    // by then.
    await prepareForInstall();
    await updater.quitAndInstall();
  } catch (error) {
    console.error('[updater] quitAndInstall failed:', errorMessage(error));
    // The services have wound down, and no turn could start any more.
    app.quit();
  }
}

async function checkNow(): Promise<void> {
  const { app, updater } = desktop();
  // Thrown rather than skipped in silence, so that the asker gets an answer to show.
  if (!app.isPackaged) throw new Error('Updater only runs in packaged builds.');
  await updater.check({ notify: false });
}
