/*
 * Keeps the tray icon with its menu, and decides whether closing the main window merely hides it.
 * The menu is a snapshot built from the window's state and the close-to-tray setting, so after a
 * change to either, rebuildMenu has to run or the labels go stale.
 */
import { tray as trayEvents } from '#bridge';
import { type AppWindow, desktop, getMainWindow, type Preventable, revealWindow, type TrayEntry } from '#platform';
import { errorMessage, push, resourcePath } from '#services/base';
import { readSetting } from '#services/settings';
import { isQuittingFromTray, quitForGood } from './quit';

export async function initializeTray(): Promise<void> {
  const { tray, app } = desktop();
  if (tray.exists()) return;
  try {
    await tray.create({ icon: resourcePath('icon.png'), tooltip: app.name, menu: menu() });
  } catch (error) {
    // A failed tray does not stop the program. As no tray exists then, handleWindowClose lets the
    // window close normally.
    console.error('[tray] failed to create tray:', errorMessage(error));
  }
}

export function rebuildMenu(): void {
  desktop().tray.setMenu(menu());
}

export function destroyTray(): void {
  desktop().tray.destroy();
}

/** With close-to-tray on, the window only hides. */
export function handleWindowClose(window: AppWindow, event: Preventable): void {
  // Any one of these lets the close go through. Without a tray, a hidden window would have no icon
  // to return by.
  if (isQuittingFromTray() || !desktop().tray.exists() || !readSetting('minimizeToTray')) return;
  event.preventDefault();
  window.hide();
  rebuildMenu();
}

function menu(): TrayEntry[] {
  return [
    { label: isOnScreen(getMainWindow()) ? 'Hide Oskavel' : 'Show Oskavel', click: toggleWindow },
    { label: 'New Conversation', hint: process.platform === 'darwin' ? 'Cmd+N' : 'Ctrl+N', click: startConversation },
    'separator',
    { label: readSetting('minimizeToTray') ? 'Quit Oskavel' : 'Quit', click: quitForGood },
  ];
}

/**
 * A minimized window counts as off the screen even if it reports itself visible; with no window
 * the answer is false, and the menu offers to show it.
 */
function isOnScreen(window: AppWindow | null): boolean {
  return window?.isVisible() === true && !window.isMinimized();
}

/** Focus plays no part, since the click on the tray has taken it. */
function toggleWindow(): void {
  const window = getMainWindow();
  if (isOnScreen(window)) window?.hide();
  else if (window) revealWindow(window);
}

function startConversation(): void {
  const window = getMainWindow();
  if (window) revealWindow(window);
  push(trayEvents.onNewConversation);
}
