import { shortcuts as shortcutEvents } from '#bridge';
import { type Accelerator, desktop, getMainWindow, revealWindow } from '#platform';
import { push } from '#services/base';

export const TOGGLE = 'CommandOrControl+Shift+L';
export const COPY_LAST = 'CommandOrControl+Shift+C';

/** They hold until the first stage of a quit. */
export async function registerGlobalShortcuts(): Promise<void> {
  const { app, shortcuts } = desktop();
  app.on('will-quit', shortcuts.unregisterAll);
  await Promise.all([
    register(TOGGLE, toggleWindow),
    register(COPY_LAST, () => push(shortcutEvents.onCopyLastAssistant)),
  ]);
}

async function register(accelerator: Accelerator, onPress: () => void): Promise<void> {
  const granted = await desktop().shortcuts.register(accelerator, onPress);
  if (!granted) console.warn('[shortcuts] failed to register', accelerator);
}

/** A window that is on the screen but behind another comes to the front. */
function toggleWindow(): void {
  const window = getMainWindow();
  if (window?.isFocused()) window.hide();
  else if (window) revealWindow(window);
}
