// Turns the protocol's account of a page's top frame into the view's events. History and title must be asked for, so
// each event waits in line until they are known. Only the document's address changes at once: site decisions rest on it.

import type { Protocol } from 'devtools-protocol';
import { ignoreFailure, PAGE_CRASHED } from '../chromium/pipe';
import type { BrowserViewEvent } from '../contract';
import { watchForEndlessScript } from './endless-script';
import type { ShownPage } from './screen';
import { ERROR_CODE_SCRIPT, titleChangeScript } from './scripts';

const BLANK = 'about:blank';
const LOADABLE = /^(https?:\/\/|about:blank([?#]|$))/i;

type Entry = Protocol.Page.NavigationEntry;

interface PageDocument {
  url: string;
  title: string;
  isErrorPage?: boolean;
  /** The reason for an error page was reported. */
  isExplained?: boolean;
  hasCrashed?: boolean;
}

export function followNavigation(
  { session, runAside }: ShownPage,
  emit: (event: BrowserViewEvent, text?: string) => void,
) {
  let current: PageDocument = { url: BLANK, title: '' };
  let history: { back?: Entry; here?: Entry; forward?: Entry } = {};
  let topFrameId: string | undefined;
  let firstUrl: string | undefined;
  let loading = false;
  let ended = false;
  /** Why the last `load` failed, until loading stops. */
  let loadError: string | undefined;
  let line: Promise<unknown> = Promise.resolve();
  const waitingLoads = new Set<() => void>();
  const endEndlessScript = watchForEndlessScript(session, (frameId) => frameId === topFrameId);

  function inTurn(step: () => unknown): void {
    line = line.then(() => ended || step()).catch((error) => console.error('[main] Browser view error:', error));
  }

  function wakeLoads(): void {
    for (const wake of waitingLoads) wake();
  }

  async function readHistory(): Promise<void> {
    // The browser refuses while one document replaces another, and the next event asks again.
    const answer = await session.send('Page.getNavigationHistory').catch(() => undefined);
    if (!answer) return;
    const { entries, currentIndex } = answer;
    // Every page is born blank. That is no place to go back to, unless it was asked for.
    const followsBirth = currentIndex === 1 && entries[0]?.url === BLANK && firstUrl !== BLANK;
    history = {
      back: followsBirth ? undefined : entries[currentIndex - 1],
      here: entries[currentIndex],
      forward: entries[currentIndex + 1],
    };
  }

  function reportTitle(document: PageDocument, title: string): void {
    if (document !== current || title === document.title) return;
    document.title = title;
    emit('title', title);
  }

  /** The protocol tells of no new title, so a script waits for each. It fails when its document goes. */
  async function watchTitle(document: PageDocument): Promise<void> {
    for (let known = ''; document === current; ) {
      const title = String(await runAside(titleChangeScript(known)));
      inTurn(() => reportTitle(document, title));
      known = title;
    }
  }

  async function explainErrorPage(document: PageDocument, reason?: string): Promise<void> {
    if (document.isExplained) return;
    document.isExplained = true;
    emit('failed', reason ?? String(await runAside(ERROR_CODE_SCRIPT).catch(() => '')));
  }

  session.on('Page.frameStartedLoading', ({ frameId }) => {
    // Nothing can load before the top frame does.
    topFrameId ??= frameId;
    if (frameId !== topFrameId) return;
    loading = true;
    inTurn(() => emit('loading'));
  });
  session.on('Page.frameNavigated', ({ frame: { parentId, url, urlFragment = '', unreachableUrl } }) => {
    if (parentId || !topFrameId) return;
    current = { url: url + urlFragment, title: '', isErrorPage: Boolean(unreachableUrl) };
    inTurn(readHistory);
    inTurn(() => emit('navigated', unreachableUrl || url + urlFragment));
    if (!unreachableUrl) ignoreFailure(watchTitle(current));
    wakeLoads();
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId !== topFrameId) return;
    current.url = url;
    inTurn(readHistory);
    inTurn(() => emit('navigated-in-page', url));
  });
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== topFrameId) return;
    const document = current;
    loading = false;
    inTurn(readHistory);
    inTurn(async () => {
      if (document.isErrorPage) await explainErrorPage(document, loadError);
      else if (!document.hasCrashed) reportTitle(document, history.here?.title ?? '');
      loadError = undefined;
      emit('stopped');
    });
    wakeLoads();
  });
  session.on('Inspector.targetCrashed', () => {
    current = { ...current, hasCrashed: true };
    loading = false;
    inTurn(() => emit('failed', PAGE_CRASHED));
    inTurn(() => emit('stopped'));
    wakeLoads();
  });

  function until(isOver: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      const check = () => (ended || isOver()) && waitingLoads.delete(check) && resolve();
      waitingLoads.add(check);
      check();
    });
  }

  async function leave<Result>(go: () => Promise<Result>): Promise<Result> {
    if (topFrameId && !current.hasCrashed) await endEndlessScript();
    return go();
  }

  async function load(url: string): Promise<void> {
    if (!LOADABLE.test(url)) throw new Error('only http, https and about:blank can be loaded');
    firstUrl ??= url;
    const before = current;
    const { loaderId, errorText } = await leave(() => session.send('Page.navigate', { url }));
    loadError = errorText;
    const bringsDocument = loaderId && !errorText;
    await until(() => !loading && (!bringsDocument || current !== before));
    await line;
    const failure = errorText || (ended && 'The page is gone') || (current.hasCrashed && PAGE_CRASHED);
    if (failure) throw new Error(failure);
  }

  function goTo(entry?: Entry): void {
    if (entry) ignoreFailure(leave(() => session.send('Page.navigateToHistoryEntry', { entryId: entry.id })));
  }

  return {
    load,
    stop: () => ignoreFailure(session.send('Page.stopLoading')),
    reload: () => ignoreFailure(leave(() => session.send('Page.reload', {}))),
    goBack: () => goTo(history.back),
    goForward: () => goTo(history.forward),
    canGoBack: () => history.back !== undefined,
    canGoForward: () => history.forward !== undefined,
    url: () => current.url,
    hasCrashed: () => current.hasCrashed === true,
    /** The page is closed: no more events, and no load waits any longer. */
    end(): void {
      ended = true;
      wakeLoads();
    },
  };
}
