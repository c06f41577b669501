// The real desktop: a loopback server, and the user's browser showing its pages.

import { findHeldPaths, showNotification, writeClipboard } from '../calls';
import { type InterfaceBrowser, startInterfaceBrowser } from '../chromium';
import type { Desktop, WindowOptions, Windows } from '../contract';
import { createDialogs } from '../dialogs';
import { createRequestTable } from '../requests';
import { createSecrets } from '../secrets';
import { type LoopbackServer, startServer } from '../server';
import { createMainPage } from '../server/page';
import { createShortcuts } from '../shortcuts';
import { createTray } from '../tray';
import { createViewBrowser } from '../view-browser';
import { createAddressWindow } from './address-window';
import { createApp } from './app';
import { opener } from './opener';
import { updater } from './updater';
import { createViews } from './views';
import { createWindowList, type WindowBody, type WindowEvents } from './windows';

/** Stands in for the displays where there is no browser to ask. */
const NOMINAL_DISPLAY = { x: 0, y: 0, width: 1920, height: 1080 };

/**
 * The server and the browser are started only later, by `start`. Until then both variables below
 * are undefined, so the closures in here read them at each call instead of keeping a copy.
 */
export function createDesktop(): Desktop {
  const requests = createRequestTable();
  const page = createMainPage(requests);
  const secrets = createSecrets();
  // Filled by `network.addHeaders` and handed to the server as this same map. A second call with
  // the same URL part replaces the earlier headers.
  const headerRules = new Map<string, Record<string, string>>();
  /** Absent in a run that is not interactive. */
  let server: LoopbackServer | undefined;
  /** Absent in the address mode too. */
  let browser: InterfaceBrowser | undefined;

  const app = createApp({
    async start({ interactive }) {
      // Without `interactive` the second entry is plain `false`, which Promise.all passes through,
      // so only the secrets are refreshed.
      await Promise.all([secrets.refresh(), interactive && startInterface()]);
    },
    // An arrow, since `windows` is declared further down and itself needs `app.allWindowsClosed`;
    // reading it here at once would throw.
    openWindows: () => windows.all(),
    async stop() {
      server?.close();
      await Promise.all([browser?.close(), viewBrowser.close()]);
    },
  });
  const windows: Windows = {
    ...createWindowList(page, createWindowBody, app.allWindowsClosed),
    // False in the address mode, even though a window with the bridge can still be created there.
    // `documentWindow` relies on this to choose a pop-up instead.
    canOpen: () => browser !== undefined,
  };
  const viewBrowser = createViewBrowser(app, page);
  page.answer(findHeldPaths, (count) => browser?.heldPaths(count) ?? []);

  async function startInterface(): Promise<void> {
    // The server is set before the browser is tried, so when the browser is skipped or fails to
    // start, the address mode still has it.
    server = await startServer({ app, page, headerRules });
    if (process.env.OSKAVEL_NO_WINDOW === '1') return;
    try {
      browser = await startInterfaceBrowser(app, server);
      // On macOS the program outlives its windows, so Cmd+Q reaches us only as the end of the browser.
      if (process.platform === 'darwin') void browser.ended.then(app.quit);
    } catch (error) {
      console.warn('[main] No window can be opened:', (error as Error).message);
    }
  }

  // Chooses by what has started. With a browser it makes any window; with only the server, just
  // one with the bridge; with neither, as in a run that is not interactive, it throws.
  function createWindowBody(options: WindowOptions, events: WindowEvents): WindowBody {
    if (browser) return browser.createWindow(options, events);
    if (server && options.bridge) return createAddressWindow(options, events, server, page);
    throw new Error('No window can be opened here');
  }

  async function writeText(text: string): Promise<void> {
    const write = () => page.call(writeClipboard, text);
    try {
      await (browser ? browser.asIfFocused(write) : write());
    } catch {
      // Reached when the page could not do it, for instance because its call was rejected. The
      // package is loaded only then.
      await (await import('clipboardy')).default.write(text);
    }
  }

  return {
    app,
    windows,
    requests,
    secrets,
    opener,
    updater,
    tray: createTray(windows),
    shortcuts: createShortcuts(windows),
    views: { ...createViews(page, windows, () => server), browser: viewBrowser.createView },
    dialogs: createDialogs(page, windows),
    clipboard: { writeText },
    notifications: {
      supported: page.isConnected,
      show({ title, body, click }) {
        // A reload takes the notification's listener with it, and the call then fails.
        page.call(showNotification, title, body).then(
          (clicked) => clicked && click(),
          () => {},
        );
      },
    },
    displays: {
      all: () => browser?.displays.all ?? [NOMINAL_DISPLAY],
      primary: () => browser?.displays.primary ?? NOMINAL_DISPLAY,
    },
    network: { addHeaders: (urlPart, headers) => void headerRules.set(urlPart, headers) },
  };
}
