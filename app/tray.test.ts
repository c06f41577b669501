/*
 * Exercises the tray menu, close-to-tray and the global shortcuts against the simulated desktop
 * from useDesktop. Before each test the main window is closed, brought back through
 * revealMainWindow and shown, so that every test begins with a visible window.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { shortcuts, tray } from '#bridge';
import { patchSettings } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { revealMainWindow } from './main-window';
import { COPY_LAST, registerGlobalShortcuts, TOGGLE } from './shortcuts';
import { initializeTray } from './tray';

const desktop = useDesktop();
const main = () => desktop.windows.main()!;

beforeEach(() => {
  main().close();
  revealMainWindow();
  main().show();
});

// Only the setting and a working tray together turn a close into a hide. In the second case
// creating the tray fails, so the window must really close: there would be no icon to bring it
// back with.
test.each([
  { minimizeToTray: true, failure: '', hides: true },
  { minimizeToTray: true, failure: 'no tray', hides: false },
  { minimizeToTray: false, failure: '', hides: false },
])('closing the window with %j', async ({ minimizeToTray, failure, hides }) => {
  patchSettings({ minimizeToTray });
  desktop.tray.failure = failure;
  await initializeTray();
  // Held in a variable, because its state is read after the close may have destroyed it.
  const window = main();
  window.close();
  expect(window.state).toMatchObject(hides ? { visible: false, destroyed: false } : { destroyed: true });
});

test('the menu follows the window and the setting, and only its own quit gets past close-to-tray', async () => {
  await initializeTray();
  expect(desktop.tray.labels()).toEqual(['Hide Oskavel', 'New Conversation', '-', 'Quit']);
  patchSettings({ minimizeToTray: true });
  main().minimize();
  // The test never calls rebuildMenu, so the new labels show that both the changed setting and the
  // minimizing refresh the menu.
  expect(desktop.tray.labels()).toEqual(['Show Oskavel', 'New Conversation', '-', 'Quit Oskavel']);
  desktop.tray.choose('New Conversation');
  expect(main().state).toMatchObject({ minimized: false, focused: true });
  expect(desktop.received(tray.onNewConversation)).toHaveLength(1);

  // Imitates a click on the tray, which takes the focus away. The entry must hide the window all
  // the same.
  main().state.focused = false;
  desktop.tray.choose('Hide Oskavel');
  expect(main().isVisible()).toBe(false);

  // A plain quit fails here because close-to-tray prevents the window from closing. The menu's
  // entry goes through quitForGood, which the close handler lets pass.
  desktop.app.quit();
  expect(desktop.app.hasQuit).toBe(false);
  desktop.tray.choose('Quit Oskavel');
  expect(desktop.app.hasQuit).toBe(true);
});

test('the shortcut brings a covered window to the front before it hides it', async () => {
  await registerGlobalShortcuts();
  // The window is visible but not focused yet, so the first press focuses it and only the second
  // hides it.
  desktop.shortcuts.press(TOGGLE);
  expect(main().state).toMatchObject({ visible: true, focused: true });
  desktop.shortcuts.press(TOGGLE);
  expect(main().isVisible()).toBe(false);
});

test('one refused shortcut leaves the other, which holds until a quit begins', async () => {
  const warned = vi.spyOn(console, 'warn');
  desktop.shortcuts.taken.add(TOGGLE);
  await registerGlobalShortcuts();
  expect(warned.mock.calls).toEqual([['[shortcuts] failed to register', TOGGLE]]);
  desktop.shortcuts.press(COPY_LAST);

  desktop.app.emit('will-quit');
  // This press must reach nobody, which keeps the count below at one.
  desktop.shortcuts.press(COPY_LAST);
  expect(desktop.received(shortcuts.onCopyLastAssistant)).toHaveLength(1);
});
