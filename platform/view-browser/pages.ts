// Starts the view browser and opens its pages. Every new page is born paused, so that one which we did not ask for
// is closed before it has loaded anything.

import { setTimeout as sleep } from 'node:timers/promises';
import { DISABLED_FEATURES, launchBrowser } from '../chromium/launch';
import { ignoreFailure, type Session } from '../chromium/pipe';

/** A script may open an empty window, and give it an address only afterwards. */
const ADDRESS_WAIT_MS = 1000;

const UNWANTED_FEATURES = [
  // Another page would take the place of the one that we hold.
  ...['BackForwardCache', 'Prerender2'],
  // These start processes for toolbars that nobody sees.
  ...['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'WebUIOmniboxFullPopup', 'PreloadTopChromeWebUI'],
  ...['InitialWebUI', 'WebUIReloadButton'],
];

const FLAGS = [
  '--headless',
  '--no-startup-window',
  '--deny-permission-prompts',
  // An error page would try again by itself.
  '--disable-auto-reload',
  // Light, which the profile's dark window frame would otherwise decide against.
  '--blink-settings=preferredColorScheme=1',
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  `--disable-features=${[...DISABLED_FEATURES, ...UNWANTED_FEATURES]}`,
];

interface RemotePage {
  /** Also the id of its top frame. */
  targetId: string;
  session: Session;
}

interface PageListeners {
  onOpenRequest(url: string): void;
  onGone(): void;
}

/** One of our pages, with the address that it last wanted in a new window. */
type Opener = PageListeners & { wantedUrl?: string };

export type RunningBrowser = ReturnType<typeof startViewBrowser>;

export function startViewBrowser(profile: string, pixelRatio: number) {
  const { pipe, ended, close } = launchBrowser(profile, [...FLAGS, `--force-device-scale-factor=${pixelRatio}`]);
  const ours = new Map<string, Opener>();
  /** The sessions that the browser has attached to new pages by itself, by target. */
  const newborn = new Map<string, Session>();
  /** A link opened with the middle button or with Ctrl names no opener. */
  let lastOpener: Opener | undefined;
  let lastCreation: Promise<unknown> = Promise.all([
    pipe.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    pipe.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
    pipe.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    }),
  ]);

  pipe.on('Target.attachedToTarget', async ({ sessionId, targetInfo: { targetId, openerId } }) => {
    if (ours.has(targetId)) return;
    const session = pipe.session(sessionId);
    newborn.set(targetId, session);
    // A page of ours is announced before we learn its id.
    await lastCreation;
    if (newborn.delete(targetId))
      ignoreFailure(refuseWindow({ targetId, session }, ours.get(openerId ?? '') ?? lastOpener));
  });
  pipe.on('Target.targetDestroyed', ({ targetId }) => forget(targetId));
  void ended.then(() => [...ours.keys()].forEach(forget));

  function forget(targetId: string): void {
    const page = ours.get(targetId);
    ours.delete(targetId);
    if (lastOpener === page) lastOpener = undefined;
    page?.onGone();
  }

  async function createPage(listeners: Opener): Promise<RemotePage> {
    const { targetId } = await pipe.send('Target.createTarget', { url: 'about:blank', background: true });
    const session = newborn.get(targetId);
    if (!session) throw new Error('The browser has not handed over the new page');
    newborn.delete(targetId);
    ours.set(targetId, listeners);
    // Blocked attempts are reported too, so these open nothing: only a window that really appears counts.
    const note = (url: string) => {
      lastOpener = Object.assign(listeners, { wantedUrl: url });
    };
    session.on('Page.windowOpen', ({ url }) => note(url));
    session.on('Page.frameRequestedNavigation', ({ url, disposition }) => disposition !== 'currentTab' && note(url));
    return { targetId, session };
  }

  /** In this order: closing a window that is still paused would hang its opener. */
  async function refuseWindow({ targetId, session }: RemotePage, opener?: Opener): Promise<void> {
    const unanswered = sleep(ADDRESS_WAIT_MS, opener?.wantedUrl ?? 'about:blank', { ref: false });
    const requested = new Promise<string>((resolve) => {
      session.on('Fetch.requestPaused', ({ request }) => resolve(request.url + (request.urlFragment ?? '')));
    });
    ignoreFailure(session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }));
    ignoreFailure(session.send('Runtime.runIfWaitingForDebugger'));
    const url = await Promise.race([requested, unanswered]);
    await pipe.send('Target.closeTarget', { targetId }).finally(() => opener?.onOpenRequest(url));
  }

  return {
    pipe,
    ended,
    close,
    /** The page is paused until `Runtime.runIfWaitingForDebugger`. */
    openPage(listeners: PageListeners): Promise<RemotePage> {
      const creation = lastCreation.then(() => createPage(listeners));
      lastCreation = creation.catch(() => {});
      return creation;
    },
  };
}
