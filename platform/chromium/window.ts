/*
 * Drives one app window over the browser's protocol. The handle works before the window exists:
 * page commands wait for the target, and their failures are ignored. Changes of place and state go
 * through the queue of `trackPlacement` instead, which runs them one by one.
 */
import { readFileSync } from 'node:fs';
import type { Bounds, Off } from '#bridge';
import { TOKEN_GLOBAL } from '../calls';
import type { WindowOptions } from '../contract';
import type { WindowBody, WindowEvents } from '../desktop/windows';
import type { LoopbackServer } from '../server';
import type { ServedDocument } from '../server/documents';
import { guardClose } from './close-guard';
import { fillPlainPage, loadPage } from './load';
import { ignoreFailure, type Session } from './pipe';
import { trackPlacement } from './placement';
import type { Target } from './targets';

export function createBrowserWindow(
  browser: Session,
  server: LoopbackServer,
  opening: Promise<Target>,
  options: WindowOptions & Bounds,
  events: WindowEvents,
): WindowBody {
  // `state` is one object changed in place, so the getters below tell a new state before the
  // browser has followed.
  const { state, bounds, change, enqueue, stop } = trackPlacement(browser, opening, options, events.emit);
  let served: ServedDocument | undefined;
  let closeHeld = false;

  // Commands wait for this promise rather than for `opening`, so the listeners stand before any
  // page loads.
  const prepared = opening.then((target) => {
    const { session } = target;
    target.onGone = () => events.emit('gone');
    target.onRefused = (url) => events.emit('navigate', url);
    session.on('Page.windowOpen', ({ url }) => events.emit('open-request', url));
    // The mouse's back button must find nothing to go back to.
    session.on('Page.domContentEventFired', () => ignoreFailure(session.send('Page.resetNavigationHistory')));
    ignoreFailure(session.send('Page.enable'));
    return target;
  });
  // `prepared` itself stays rejected, so later commands are dropped while the owner hears `gone`.
  prepared.catch((error) => {
    console.error('[main] Cannot open a window:', error.message);
    events.emit('gone');
  });
  const withTarget = (command: (target: Target) => unknown) => ignoreFailure(prepared.then(command));

  // Outside the loading's promise, whose failures are ignored: a listener's must be heard of.
  const announceReady = () => queueMicrotask(() => events.emit('ready-to-show'));

  // The address must be allowed before loading starts, since a request for any other is answered
  // with 204 and the window stays where it was.
  async function load(target: Target, url: string, whenReady?: (ready: () => void) => Off): Promise<void> {
    target.allowedUrl = url;
    await loadPage(target.session, url, whenReady).then(announceReady);
  }

  async function loadInterface(target: Target): Promise<void> {
    // The script runs in frames of other origins too; the comparison keeps the token from them.
    const source = `if (origin === '${server.origin}') window.${TOKEN_GLOBAL} = '${server.token}'`;
    await target.session.send('Page.addScriptToEvaluateOnNewDocument', { source });
    // A page whose scripts fail loads all the same: only its first request shows that the interface runs.
    await load(target, `${server.origin}/`, (ready) => events.on('page-started', ready));
  }

  async function loadDocument(target: Target, url: string): Promise<void> {
    // Granting nothing refuses everything, without asking the user.
    await browser.send('Browser.grantPermissions', { origin: new URL(url).origin, permissions: [] });
    await load(target, url);
  }

  // `served` changes at once, even before the window is open, so `destroy` withdraws the newest
  // document.
  function replaceDocument(next: ServedDocument): void {
    served?.withdraw();
    served = next;
    withTarget((target) => loadDocument(target, next.url));
  }

  async function toggleDevTools({ targetId }: Target): Promise<void> {
    const tools = await browser.send('Target.getDevToolsTarget', { targetId });
    if (tools.targetId) await browser.send('Target.closeTarget', { targetId: tools.targetId });
    else await browser.send('Target.openDevTools', { targetId });
  }

  // Queued behind earlier changes: after `show`, the window has left its minimized state before it
  // is brought to the front.
  const focus = () => enqueue(async () => (await prepared).session.send('Page.bringToFront'));

  return {
    // Once the window is out of sight: for a moment, a loading page has its address for a title.
    loadInterface: () => enqueue(async () => withTarget(loadInterface)),
    loadHtml: (html) => withTarget(({ session }) => fillPlainPage(session, html).then(announceReady)),
    loadFile: (path) => replaceDocument(server.serveFramed(readFileSync(path, 'utf8'), options.title ?? '')),
    reload: () => withTarget(({ session }) => session.send('Page.reload', {})),
    toggleDevTools: () => withTarget(toggleDevTools),
    holdClose() {
      // The flag is set without waiting for the target, so repeated calls install one guard.
      if (!closeHeld) withTarget((target) => guardClose(target, () => !events.emitPreventable('close')));
      closeHeld = true;
    },
    // Before the window is open, the close command waits for it, so a late window is still closed.
    destroy() {
      stop();
      served?.withdraw();
      withTarget(({ targetId }) => browser.send('Target.closeTarget', { targetId }));
    },
    focus,
    show() {
      change({ hidden: false });
      // A window minimized before it was hidden comes back minimized, and must not be raised.
      if (!state.minimized) focus();
    },
    hide: () => change({ hidden: true }),
    minimize: () => change({ minimized: true }),
    restore: () => change({ minimized: false }),
    // `wanted` ranks minimized and full screen above maximized: with `minimized` left true, the
    // goal would stay "minimized".
    maximize: () => change({ maximized: true, minimized: false, fullScreen: false }),
    unmaximize: () => change({ maximized: false }),
    isVisible: () => !state.hidden,
    isMinimized: () => state.minimized,
    isMaximized: () => state.maximized,
    isFullScreen: () => state.fullScreen,
    bounds,
  };
}
