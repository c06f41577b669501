/*
 * Tests the updater through the simulated desktop: which calls reach the update service, what is
 * pushed over the bridge, and how requests are answered. Each test begins as a packaged build with
 * the handlers registered, and those that need other conditions change them before
 * initializeUpdater runs.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { update } from '#bridge';
import { patchSettings } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { revealMainWindow } from './main-window';
import { initializeTray } from './tray';
import { initializeUpdater, registerUpdateHandlers } from './updater';

const desktop = useDesktop();

beforeEach(() => {
  desktop.app.isPackaged = true;
  registerUpdateHandlers();
});

test('a development build leaves the update service alone', async () => {
  desktop.app.isPackaged = false;
  await initializeUpdater();
  expect(await desktop.ask(update.check)).toEqual({ success: false, error: 'Updater only runs in packaged builds.' });
  // Unlike the check, a restart in a development build is no error: it returns early and does
  // nothing.
  expect(await desktop.ask(update.restart)).toEqual({ success: true, data: null });
  expect(desktop.updater.asked).toEqual([]);
});

test('a packaged build checks at start and forwards what is found, but no error', async () => {
  const { updater } = desktop;
  await initializeUpdater();
  // The order matters: the service is configured before it is asked to check.
  expect(updater.asked).toEqual([{ autoDownload: true, installOnQuit: true }, { notify: true }]);
  updater.emit('available', { version: '2.0.0', releaseNotes: 'Faster' });
  // Missing fields arrive as null, and so do release notes that come as a list instead of a
  // string.
  updater.emit('available', { releaseDate: '2030-01-01', releaseNotes: [{ note: 'Faster' }] });
  updater.emit('downloaded', { version: '2.0.0', releaseNotes: 'Faster' });
  // Emitted, yet absent from the pushes expected below, since background errors are only logged.
  updater.emit('error', new Error('offline'));
  expect(desktop.pushed.map(({ channel, payload }) => [channel, payload])).toEqual([
    ['update:available', { version: '2.0.0', releaseDate: null, releaseNotes: 'Faster' }],
    ['update:available', { version: null, releaseDate: '2030-01-01', releaseNotes: null }],
    ['update:downloaded', { version: '2.0.0' }],
  ]);
});

test('without the automatic check, a requested one runs and forwards nothing', async () => {
  patchSettings({ autoCheckUpdates: false });
  await initializeUpdater();
  await desktop.call(update.check);
  // With the setting off, initializeUpdater returned before it subscribed, so this event finds no
  // listener.
  desktop.updater.emit('available', {});
  expect([desktop.updater.asked, desktop.pushed]).toEqual([[{ notify: false }], []]);
});

test('a failing service fails only the requested check, and a restart still ends the program', async () => {
  const logged = vi.spyOn(console, 'error');
  desktop.updater.failure = 'no feed';
  await initializeUpdater();
  expect(await desktop.ask(update.check)).toEqual({ success: false, error: 'no feed' });
  expect(await desktop.ask(update.restart)).toEqual({ success: true, data: null });
  // The requested check leaves no entry here, because its error goes to whoever asked.
  expect(logged.mock.calls).toEqual([
    ['[updater] initialization failed:', 'no feed'],
    ['[updater] quitAndInstall failed:', 'no feed'],
  ]);
  // The install failed, so this quit comes from the fallback in quitAndInstall.
  expect(desktop.app.hasQuit).toBe(true);
});

test('close-to-tray does not cancel the restart to install', async () => {
  desktop.windows.main()!.close();
  revealMainWindow();
  // With this setting and a tray, an ordinary close is prevented, and that would cancel the quit.
  // The restart has to get past it.
  patchSettings({ minimizeToTray: true });
  await initializeTray();
  await desktop.call(update.restart);
  expect(desktop.app.hasQuit).toBe(true);
});
