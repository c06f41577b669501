/*
 * Creates the main window hidden, wires its events to the splash, the tray, the stored bounds and
 * the interface, and loads the page last. At the start a splash may cover the wait; a later call
 * brings the existing window forward or creates one without a splash. Web addresses leave for the
 * system's browser.
 */
import { windowControls } from '#bridge';
import { type AppWindow, desktop, getMainWindow, revealWindow } from '#platform';
import { errorMessage, push } from '#services/base';
import { openExternal } from './external-links';
import { closeSplashWhenReady, createSplashWindow } from './splash';
import { handleWindowClose, rebuildMenu } from './tray';
import { MIN_HEIGHT, MIN_WIDTH, persistBounds, readSavedBounds } from './window-bounds';

const WEB_ADDRESS = /^https?:\/\//i;

/** The splash, where there can be one, and behind it the main window. */
export function openWindows(): void {
  let splash: AppWindow | undefined;
  try {
    if (desktop().windows.canOpen()) splash = createSplashWindow();
  } catch (error) {
    // A splash that fails is merely logged: the variable stays undefined and the main window opens
    // without it.
    console.error('[main] Splash window init error:', errorMessage(error));
  }
  createWindow(splash);
}

/** Puts the main window before the user, whatever has become of it. */
export function revealMainWindow(): void {
  const window = getMainWindow();
  if (window) revealWindow(window);
  else createWindow();
}

function createWindow(splash?: AppWindow): void {
  const window = desktop().windows.create({
    ...readSavedBounds(),
    bridge: true,
    minWidth: MIN_WIDTH,
    minHeight: MIN_HEIGHT,
    show: false,
  });
  window.on('ready-to-show', () => closeSplashWhenReady(splash, window));
  // If the main window goes first, the splash must not be left behind alone.
  window.on('closed', () => splash?.close());
  window.onOpenRequest((url) => {
    if (!WEB_ADDRESS.test(url)) return;
    openExternal(url).catch((error) => console.error('[main] Cannot open external link:', errorMessage(error)));
  });
  window.onNavigate((url) => {
    const { opener } = desktop();
    if (WEB_ADDRESS.test(url)) opener.url(url).catch(() => {});
  });
  persistBounds(window);
  window.on('close', (event) => handleWindowClose(window, event));
  for (const event of ['show', 'hide', 'minimize', 'restore', 'closed'] as const) window.on(event, rebuildMenu);
  window.on('maximize', () => push(windowControls.onMaximizedChanged, true));
  window.on('unmaximize', () => push(windowControls.onMaximizedChanged, false));
  // Comes after the listeners, so that they are in place for what loading sets off, such as
  // ready-to-show.
  window.loadInterface();
}
