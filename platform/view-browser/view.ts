import { awaitedSession, ignoreFailure, PAGE_CRASHED, type Session } from '../chromium/pipe';
import type { BrowserView, BrowserViewEvent } from '../contract';
import { createEmitter } from '../emitter';
import { createDebugger } from './debugger';
import { followNavigation } from './navigation';
import type { RunningBrowser } from './pages';
import type { Screen, ShownPage } from './screen';
import { evaluate, evaluateAside, findScript } from './scripts';

/** The viewport of a page that has never been on screen. */
const FIRST_BOUNDS = { x: 0, y: 0, width: 1280, height: 800 };
/** A search stops counting early enough for its count to arrive in time. */
const SEARCH_SHARE = 0.8;
const CAPTURE_REPEAT_MS = 1000;

export function createView(browser: RunningBrowser, screen: Screen): BrowserView {
  const events = createEmitter<BrowserViewEvent>();
  let closed = false;
  const opening = browser.openPage({ onOpenRequest: (url) => closed || events.emit('open-request', url), onGone });
  const targetId = opening.then((page) => page.targetId);
  targetId.catch((error) => onGone(`The browser has opened no page: ${error.message}`));
  const session = awaitedSession(opening.then(({ session }) => wake(session)));
  const page: ShownPage = {
    session,
    bounds: FIRST_BOUNDS,
    runAside: async (script) => evaluateAside(session, await targetId, script),
  };
  const { hasCrashed, end, ...navigation } = followNavigation(page, events.emit);
  const { lose, ...protocolDebugger } = createDebugger(browser.pipe, targetId, hasCrashed);
  screen.answerDialogs(page);
  resize();

  function resize(): void {
    const { width, height } = page.bounds;
    ignoreFailure(
      session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false }),
    );
  }

  function close(): void {
    closed = true;
    screen.hide(page);
    end();
    lose();
    ignoreFailure(targetId.then((targetId) => browser.pipe.send('Target.closeTarget', { targetId })));
  }

  function onGone(reason = ''): void {
    if (closed) return;
    close();
    events.emit('closed', reason);
  }

  /** A page answers nothing while its own script runs, a dialog is open, or the next document is awaited. */
  async function withinTime<Result>(timeoutMs: number, work: () => Promise<Result>): Promise<Result> {
    let timer: NodeJS.Timeout | undefined;
    const timeUp = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('timed out')), timeoutMs);
    });
    const inTime = <Value>(step: () => Promise<Value>) =>
      hasCrashed() ? Promise.reject(new Error(PAGE_CRASHED)) : Promise.race([step(), timeUp]);
    try {
      // The work is sent only once the page listens, lest a click that was reported as failed happen after all.
      await inTime(() => evaluate(session, { expression: '0' }));
      return await inTime(work);
    } finally {
      clearTimeout(timer);
    }
  }

  /** While a new page is first painted the browser may forget a capture, so it is asked again until it answers. */
  async function capture(timeoutMs: number): Promise<Buffer> {
    let repeat: NodeJS.Timeout | undefined;
    const answered = () =>
      new Promise<{ data: string }>((resolve, reject) => {
        const ask = () => session.send('Page.captureScreenshot', {}).then(resolve, reject);
        repeat = setInterval(ask, CAPTURE_REPEAT_MS);
        void ask();
      });
    try {
      return Buffer.from((await withinTime(timeoutMs, answered)).data, 'base64');
    } finally {
      clearInterval(repeat);
    }
  }

  return {
    ...navigation,
    run: (expression, { userGesture, timeoutMs }) =>
      withinTime(timeoutMs, () => evaluate(session, { expression, userGesture, timeout: timeoutMs })),
    find: (text, { matchCase, timeoutMs }) =>
      withinTime(timeoutMs, async () =>
        Number(await page.runAside(findScript(text, matchCase, timeoutMs * SEARCH_SHARE))),
      ),
    capturePng: ({ timeoutMs }) => capture(timeoutMs),
    setBounds(bounds) {
      const isResized = bounds.width !== page.bounds.width || bounds.height !== page.bounds.height;
      page.bounds = bounds;
      if (isResized) resize();
      screen.place(page);
    },
    setVisible: (visible) => (visible ? screen.show(page) : screen.hide(page)),
    close,
    debugger: protocolDebugger,
    on: events.on,
  };
}

/** A page that is sent elsewhere before it has taken all this in crashes. */
async function wake(session: Session): Promise<Session> {
  await Promise.all([
    session.send('Page.enable'),
    // Without it, only the page in front would be painted, and run its animation frames.
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Page.setInterceptFileChooserDialog', { enabled: true, cancel: true }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ]);
  return session;
}
