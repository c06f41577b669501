// A page whose script never ends cannot be left: the next document of its site would wait for the same thread for good.

import { setTimeout as sleep } from 'node:timers/promises';
import type { Session } from '../chromium/pipe';

const PATIENCE_MS = 2000;

/** Answers what to await before the page is sent elsewhere. Once it is on its way, nothing reaches the script. */
export function watchForEndlessScript(session: Session, isTopFrame: (frameId: string) => boolean) {
  // A sound page is silent too, while one of these holds.
  let awaitsDocument = false;
  let showsDialog = false;
  const arriving = (isArriving: boolean, frameId: string) => {
    if (isTopFrame(frameId)) awaitsDocument = isArriving;
  };
  session.on('Page.frameStartedNavigating', ({ frameId }) => arriving(true, frameId));
  session.on('Page.frameNavigated', ({ frame }) => arriving(false, frame.id));
  session.on('Page.navigatedWithinDocument', ({ frameId }) => arriving(false, frameId));
  session.on('Page.frameStoppedLoading', ({ frameId }) => arriving(false, frameId));
  session.on('Page.javascriptDialogOpening', () => {
    showsDialog = true;
  });
  session.on('Page.javascriptDialogClosed', () => {
    showsDialog = false;
  });

  const isExcused = () => awaitsDocument || showsDialog;
  const ask = () => session.send('Runtime.evaluate', { expression: '0' });

  return async function endEndlessScript(): Promise<void> {
    if (isExcused() || (await isAnswered(ask())) || isExcused()) return;
    // Where the script has ended by itself meanwhile, the next one is ended in its place. Let that be ours.
    await isAnswered(session.send('Runtime.terminateExecution').then(ask));
  };
}

function isAnswered(command: Promise<unknown>): Promise<boolean> {
  const yes = () => true;
  return Promise.race([command.then(yes, yes), sleep(PATIENCE_MS, false, { ref: false })]);
}
