import { setTimeout as sleep } from 'node:timers/promises';
import type { Off } from '#bridge';
import { FIRST_WINDOW } from '../first-window';
import { ignoreFailure, type Session } from './pipe';

/** The user sees the page or the error within 15 s. */
const LOAD_TIMEOUT_MS = 14_000;
const RETRY_MS = 20;

/** A page that needs no server. `body` is markup. */
export function plainPage(body: string): string {
  const { title, background } = FIRST_WINDOW;
  const style = `background:${background};color:#d9dde5;font:15px system-ui;text-align:center;padding-top:30vh`;
  return `data:text/html,${encodeURIComponent(`<title>${title}</title><body style="${style}">${body}`)}`;
}

/** Puts markup into the plain page that a window opens with. A navigation would show its address as the title. */
export async function fillPlainPage(session: Session, html: string): Promise<void> {
  const expression = `if (location.protocol === 'data:' && document.readyState === 'complete') {
    document.body.removeAttribute('style');
    document.body.innerHTML = ${JSON.stringify(html)};
    true;
  }`;
  // The window is there before its page.
  for (const deadline = Date.now() + LOAD_TIMEOUT_MS; Date.now() < deadline; await sleep(RETRY_MS, 0, { ref: false })) {
    const answer = await session.send('Runtime.evaluate', { expression }).catch(() => undefined);
    if (answer?.result.value) return;
  }
}

/** The page itself is asked: the browser's load event can be the previous page's, or come before anyone listens. */
const WHEN_LOADED = `document.readyState === 'complete' || new Promise((done) => addEventListener('load', () => done()))`;

/**
 * Ends when `whenReady` calls back or, without it, when the page has loaded.
 * A page that fails or never gets that far is replaced by an error.
 */
export async function loadPage(session: Session, url: string, whenReady?: (ready: () => void) => Off): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  let stopWaiting: Off | undefined;
  const failure = await new Promise<string | undefined>((resolve, reject) => {
    timer = setTimeout(resolve, LOAD_TIMEOUT_MS, 'it did not start in time');
    const ready = () => resolve(undefined);
    stopWaiting = whenReady?.(ready);
    session.send('Page.navigate', { url }).then(({ errorText }) => {
      if (errorText) resolve(errorText);
      // A page that is gone meanwhile has nothing left to wait for.
      else if (!whenReady)
        session.send('Runtime.evaluate', { expression: WHEN_LOADED, awaitPromise: true }).then(ready, ready);
    }, reject);
  }).finally(() => {
    clearTimeout(timer);
    stopWaiting?.();
  });
  if (!failure) return;

  console.error('[main] Page load error:', failure);
  const retry = `<a style="color:#8fb4e8" href="${url}">Try again</a>`;
  const page = plainPage(`<h2>This page could not be loaded</h2><p>Reason: ${failure}</p>${retry}`);
  ignoreFailure(session.send('Page.navigate', { url: page }));
}
