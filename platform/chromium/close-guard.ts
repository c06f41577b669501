// The browser has no close event. A page that holds a `beforeunload` handler makes it ask, though, and the
// question can be answered over the protocol before the user sees it.

import { ignoreFailure, type Session } from './pipe';
import type { Target } from './targets';

/** From now on the window closes only when `mayClose` agrees. Reloads raise the same question, and always pass. */
export function guardClose({ session, targetId }: Target, mayClose: () => boolean): void {
  let navigating = false;
  session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId === targetId && !/samedocument/i.test(navigationType)) navigating = true;
  });
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId === targetId) navigating = false;
  });
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (type !== 'beforeunload') return;
    ignoreFailure(session.send('Page.handleJavaScriptDialog', { accept: navigating || mayClose() }));
  });
  session.on('Page.domContentEventFired', () => holdPage(session));
  holdPage(session);
}

function holdPage(session: Session): void {
  // The browser asks only on behalf of a page that has seen a gesture. The empty page that a window opens with is not
  // held: leaving it would raise the question, and the question brings a hidden window onto the screen.
  const expression = `if (location.protocol === 'http:') onbeforeunload = (event) => event.preventDefault()`;
  ignoreFailure(session.send('Runtime.evaluate', { expression, userGesture: true }));
}
