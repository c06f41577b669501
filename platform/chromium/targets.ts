// Opens app windows, and holds the whole browser to two rules: it has no windows but ours (and developer tools),
// and it loads no document but the one that we asked for and those that our server gives a private origin.

import { randomUUID } from 'node:crypto';
import type { Protocol } from 'devtools-protocol';
import type { LoopbackServer } from '../server';
import type { BrowserProcess } from './launch';
import { plainPage } from './load';
import { withOpeningLook } from './opening-look';
import { ignoreFailure, type Session } from './pipe';

const OPEN_TIMEOUT_MS = 30_000;
const FIRST_WINDOW_TAG = 'first';

/** One app window. */
export interface Target {
  targetId: string;
  windowId: number;
  session: Session;
  /** The one address that the window may load. */
  allowedUrl?: string;
  onRefused?(url: string): void;
  onGone?(): void;
}

/**
 * Opens an empty app window, which is then recognised by the tag. The browser remembers a position for each address,
 * and the first window has an address of its own so that it opens where the splash stood last time.
 */
export function windowFlag(tag = FIRST_WINDOW_TAG): string {
  return `--app=${plainPage(tag === FIRST_WINDOW_TAG ? '<p>' : '')}#${tag}`;
}

/** For a browser that was launched with `windowFlag()`. */
export async function watchTargets({ pipe, join, ended }: BrowserProcess, server: LoopbackServer) {
  const ours = new Map<string, Target | 'attaching'>();
  const expected = new Map<string, (targetId: string) => void>();

  function inspect({ targetInfo: { targetId, type, url, openerId } }: Protocol.Target.TargetCreatedEvent): void {
    if (type !== 'page' || ours.has(targetId) || url.startsWith('devtools:')) return;
    const claim = expected.get(url.split('#')[1] ?? '');
    if (claim) {
      ours.set(targetId, 'attaching');
      claim(targetId);
    } else if (url || openerId) ignoreFailure(pipe.send('Target.closeTarget', { targetId }));
  }

  function judge({ requestId, frameId, request: { url } }: Protocol.Fetch.RequestPausedEvent): void {
    // A window's top frame has the id of its target.
    const target = find(frameId);
    if (target ? url === target.allowedUrl : server.isDocument(url) || url.startsWith('devtools:')) {
      ignoreFailure(pipe.send('Fetch.continueRequest', { requestId }));
      return;
    }
    // Unlike a failure, this status leaves the page standing.
    ignoreFailure(pipe.send('Fetch.fulfillRequest', { requestId, responseCode: 204 }));
    target?.onRefused?.(url);
  }

  function find(targetId: string): Target | undefined {
    const target = ours.get(targetId);
    return target === 'attaching' ? undefined : target;
  }

  pipe.on('Target.targetCreated', inspect);
  pipe.on('Target.targetInfoChanged', inspect);
  pipe.on('Target.targetDestroyed', ({ targetId }) => {
    find(targetId)?.onGone?.();
    ours.delete(targetId);
  });
  void ended.then(() => {
    for (const targetId of ours.keys()) find(targetId)?.onGone?.();
  });
  pipe.on('Fetch.requestPaused', judge);
  pipe.on('Browser.downloadWillBegin', ({ frameId, guid }) => {
    if (find(frameId)?.allowedUrl !== `${server.origin}/`) ignoreFailure(pipe.send('Browser.cancelDownload', { guid }));
  });

  async function awaitWindow(tag: string): Promise<Target> {
    const targetId = await new Promise<string>((resolve, reject) => {
      expected.set(tag, resolve);
      setTimeout(() => reject(new Error('the browser opened no window')), OPEN_TIMEOUT_MS).unref();
    }).finally(() => expected.delete(tag));
    const [{ sessionId }, { windowId }] = await Promise.all([
      pipe.send('Target.attachToTarget', { targetId, flatten: true }),
      pipe.send('Browser.getWindowForTarget', { targetId }),
    ]);
    const target = { targetId, windowId, session: pipe.session(sessionId) };
    ours.set(targetId, target);
    return target;
  }

  const first = await withOpeningLook(async () => {
    const [target] = await Promise.all([
      awaitWindow(FIRST_WINDOW_TAG),
      pipe.send('Target.setDiscoverTargets', { discover: true }),
      pipe.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }),
      pipe.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }),
    ]);
    return target;
  });
  return {
    first,
    /** The protocol opens only windows with tabs and an address bar; an app window takes another run of the browser. */
    openWindow: () =>
      withOpeningLook(() => {
        const tag = randomUUID();
        join([windowFlag(tag)]);
        return awaitWindow(tag);
      }),
  };
}
