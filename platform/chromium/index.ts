import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Bounds } from '#bridge';
import type { App, WindowOptions } from '../contract';
import type { WindowBody, WindowEvents } from '../desktop/windows';
import { FIRST_WINDOW } from '../first-window';
import type { LoopbackServer } from '../server';
import { readDisplays } from './displays';
import { readHeldPaths } from './file-paths';
import { type BrowserProcess, launchBrowser } from './launch';
import { ignoreFailure, type Session } from './pipe';
import { type Target, watchTargets, windowFlag } from './targets';
import { createBrowserWindow } from './window';

/** A browser whose policy forbids the protocol starts, and then never answers. */
const START_TIMEOUT_MS = 30_000;
/** Without it, an artifact's script can take the keyboard while the user types elsewhere. */
const KEEP_FOCUS_FLAG = '--enable-features=BlockingFocusWithoutUserActivation';

export interface InterfaceBrowser {
  displays: { all: Bounds[]; primary: Bounds };
  createWindow(options: WindowOptions, events: WindowEvents): WindowBody;
  /** The paths of the files that the main window's page holds back. */
  heldPaths(count: number): Promise<string[]>;
  /** Runs `work` while the main window's page believes that it has the focus, even when it is minimized. */
  asIfFocused(work: () => Promise<void>): Promise<void>;
  close(): Promise<void>;
  /** With its last window (except on macOS), or because it crashed or was told to. */
  ended: Promise<void>;
}

/** Rejects with the reason when no window can be opened on this machine. */
export async function startInterfaceBrowser(app: App, server: LoopbackServer): Promise<InterfaceBrowser> {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (process.platform === 'linux' && !DISPLAY && !WAYLAND_DISPLAY) throw new Error('there is no display');

  // Only a page can tell the displays, so the first window opens now and waits to be used.
  const size = `--window-size=${FIRST_WINDOW.width},${FIRST_WINDOW.height}`;
  const flags = [windowFlag(), size, `--class=${app.name}`, KEEP_FOCUS_FLAG];
  const launched = launchBrowser(join(app.path('userData'), 'interface-profile'), flags, server.origin);
  const timeout = sleep(START_TIMEOUT_MS, 'the browser does not answer', { ref: false });
  const failure = Promise.race([timeout, launched.ended.then(() => 'the browser has ended')]);
  try {
    const browser = await Promise.race([takeOver(launched, server), failure]);
    if (typeof browser === 'string') throw new Error(browser);
    return browser;
  } catch (error) {
    await launched.close();
    throw error;
  }
}

async function takeOver(launched: BrowserProcess, server: LoopbackServer): Promise<InterfaceBrowser> {
  const { pipe, close, ended } = launched;
  const { origin, cookie } = server;
  const [{ first, openWindow }] = await Promise.all([
    watchTargets(launched, server),
    pipe.send('Storage.setCookies', { cookies: [{ ...cookie, url: origin, httpOnly: true, sameSite: 'Strict' }] }),
    ...['clipboard-read', 'clipboard-write'].map((name) =>
      pipe.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' }),
    ),
  ]);
  const displays = await readDisplays(first.session);
  const spare = [Promise.resolve(first)];
  let main: Promise<Target> | undefined;

  async function mainSession(): Promise<Session> {
    if (!main) throw new Error('There is no main window');
    return (await main).session;
  }

  return {
    displays,
    createWindow(options, events) {
      const opening = spare.pop() ?? openWindow();
      if (options.bridge) main = opening;
      return createBrowserWindow(pipe, server, opening, placed(options, displays.primary), events);
    },
    heldPaths: async (count) => readHeldPaths(await mainSession(), count),
    async asIfFocused(work) {
      const session = await mainSession();
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      await work().finally(() => ignoreFailure(session.send('Emulation.setFocusEmulationEnabled', { enabled: false })));
    },
    close,
    ended,
  };
}

/** Left to itself, the browser would put the window wherever the last one stood. */
function placed(options: WindowOptions, area: Bounds): WindowOptions & Bounds {
  const middle = (start: number, room: number) => start + Math.max(0, Math.round(room / 2));
  const { x = middle(area.x, area.width - options.width), y = middle(area.y, area.height - options.height) } = options;
  return { ...options, x, y };
}
