/*
 * Drives the window code and the shell's request handlers against the desktop of the tests, which
 * keeps the windows, the events sent to them and the addresses opened. Each test begins on fake
 * timers and with the main window closed, then sends the events a real desktop would send and
 * reads back the state or the settings. Time moves by hand, so a limit can be checked one
 * millisecond before it is reached.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { beforeEach, expect, test, vi } from 'vitest';
import { app, artifact, clipboard, windowControls } from '#bridge';
import { readSettings, settingsPath } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { openWindows, revealMainWindow } from './main-window';
import { registerShellHandlers } from './shell-handlers';

const desktop = useDesktop();
/**
 * Looked up at each use, because the tests close this window and create others.
 */
const main = () => desktop.windows.main()!;

beforeEach(() => {
  vi.useFakeTimers();
  main().close();
});

// One value of the wrong type discards the whole placement. The main work area is 1920 by 1040, so
// a window 1400 wide at x 5000 moves to 1920 - 1400 = 520. On the second display, 300 grows to the
// minimum height of 600, and y becomes 720 - 600 = 120.
test.each([
  [undefined, { width: 1280, height: 800 }],
  [
    { x: 1, y: 1, width: '900', height: 700 },
    { width: 1280, height: 800 },
  ],
  [
    { x: 5000, y: 100, width: 1400, height: 900 },
    { x: 520, y: 100, width: 1400, height: 900 },
  ],
  [
    { x: -1000, y: 400, width: 500, height: 300 },
    { x: -1000, y: 120, width: 800, height: 600 },
  ],
  [
    { width: 4000, height: 3000 },
    { width: 1920, height: 1040 },
  ],
])('stored bounds %j open at %j', (windowBounds, expected) => {
  desktop.displays.workAreas.push({ x: -1280, y: 0, width: 1280, height: 720 });
  writeFileSync(settingsPath(), JSON.stringify({ windowBounds }));
  openWindows();
  const { x, y, width, height } = main().options;
  expect({ x, y, width, height }).toEqual(expected);
});

test('the splash stays for its minimum time, and events go to the main window meanwhile', () => {
  openWindows();
  const [splash] = desktop.windows.all();
  expect(splash!.state.loaded).toContain('data:image/png;base64,');
  vi.advanceTimersByTime(1000);
  main().emit('ready-to-show');
  main().maximize();
  expect(desktop.received(windowControls.onMaximizedChanged)).toEqual([true]);

  // The main window has been ready since 1000 ms, but the splash stays until 3000 ms, and 1999
  // more make 2999.
  vi.advanceTimersByTime(1999);
  expect([splash!.isDestroyed(), main().isVisible()]).toEqual([false, false]);
  vi.advanceTimersByTime(1);
  expect([splash!.isDestroyed(), main().isVisible()]).toEqual([true, true]);
});

test('a second launch creates a missing main window beside other windows, and brings back a hidden one', () => {
  desktop.windows.create({ bridge: false, width: 800, height: 600 });
  revealMainWindow();
  main().minimize();
  revealMainWindow();
  expect(main().state).toMatchObject({ loaded: 'interface', visible: true, minimized: false, focused: true });
  // The other window and one main window: the second call created nothing.
  expect(desktop.windows.all()).toHaveLength(2);
});

test('only a normal placement is saved, once the moves are over', () => {
  openWindows();
  main().emit('move');
  vi.advanceTimersByTime(499);
  main().emit('resize');
  vi.advanceTimersByTime(499);
  // The resize at 499 ms put the save off to 999 ms. At 998 ms the window is maximized, so nothing
  // may be stored when that moment comes.
  main().maximize();
  vi.advanceTimersByTime(1);
  expect(readSettings()).toEqual({});

  main().unmaximize();
  main().emit('resize');
  vi.advanceTimersByTime(500);
  expect(readSettings()).toEqual({ windowBounds: main().bounds() });
});

test('settings that cannot be read are not replaced by the placement', () => {
  const logged = vi.spyOn(console, 'error');
  // A folder in the file's place makes reading fail in another way than a missing file would.
  mkdirSync(settingsPath());
  openWindows();
  main().emit('move');
  vi.advanceTimersByTime(500);
  expect(readdirSync(settingsPath())).toEqual([]);
  expect(logged).toHaveBeenCalledWith('[main] Cannot save the window bounds:', expect.stringContaining('read'));
});

test('only web addresses reach the system browser', () => {
  openWindows();
  // These pass two checks, and the second, in openExternal, accepts the scheme in lower case
  // alone. A navigation passes just the first, which ignores case.
  for (const url of ['https://a.example/', 'HTTPS://b.example/', 'file:///etc/passwd'])
    main().emit('open-request', url);
  for (const url of ['HTTP://c.example/', 'mailto:d@example']) main().emit('navigate', url);
  expect(desktop.opener.opened).toEqual(['https://a.example/', 'HTTP://c.example/']);
});

test('the shell refuses what it must not act on, and passes on why the opener failed', async () => {
  registerShellHandlers();
  desktop.opener.failure = 'no browser';
  const answers = await Promise.all([
    desktop.ask(artifact.openExternal, 'javascript:alert(1)'),
    desktop.ask(artifact.openExternal, 'https://a.example/'),
    desktop.ask(clipboard.writeText, 7 as never),
    desktop.ask(app.openPath, ''),
    desktop.ask(app.openPath, `${desktop.userData}/oskavel.db`),
    desktop.ask(app.openPath, desktop.userData),
  ]);
  // "no browser" shows that a request got past the checks and reached the opener. The data folder
  // itself does, while the database in it is refused.
  expect(answers.map((answer) => !answer.success && answer.error)).toEqual([
    'URL must start with http:// or https://',
    'no browser',
    'text must be a string',
    'path required',
    'Path is outside the active workspace. File access is confined to the project root.',
    'no browser',
  ]);
});
