// The one place in the main window where a page of the view browser is seen and operated (page/browser-view).

import type { Bounds } from '#bridge';
import { ignoreFailure, type Session } from '../chromium/pipe';
import type { MainPage } from '../server/page';
import * as calls from './calls';
import { type FrameStream, streamFrames } from './frames';
import { chooseOptionScript, OPENED_LIST_SCRIPT, SELECTION_SCRIPT } from './scripts';

/**
 * Pages are told apart by object identity, so a view must keep one such object for its whole life.
 * New bounds are written into it, and `place` reads them from there.
 */
export interface ShownPage {
  session: Session;
  bounds: Bounds;
  /** Runs a script of ours out of the page's reach. */
  runAside(script: string): Promise<unknown>;
}

export type Screen = ReturnType<typeof createScreen>;

export function createScreen(mainPage: MainPage) {
  let shown: { page: ShownPage; frames: FrameStream } | undefined;

  // Showing the same page again leaves its stream running. For another page the old stream stops
  // first, and the main window gets the bounds before it makes the view visible.
  function show(page: ShownPage): void {
    if (shown?.page === page) return;
    shown?.frames.stop();
    // Behind other pages, the browser would open neither its dialogs nor its lists.
    ignoreFailure(page.session.send('Page.bringToFront'));
    shown = { page, frames: streamFrames(page, (jpeg) => mainPage.call(calls.drawFrame, jpeg)) };
    place(page);
    mainPage.tell(calls.showView, true);
  }

  // A page that is not the shown one is ignored, so closing a background view leaves the visible
  // one in place.
  function hide(page?: ShownPage): void {
    if (!shown || shown.page !== page) return;
    shown.frames.stop();
    shown = undefined;
    mainPage.tell(calls.showView, false);
  }

  function place(page: ShownPage): void {
    if (shown?.page === page) mainPage.tell(calls.placeView, page.bounds);
  }

  /** A page stands still until its dialog is answered. Out of sight it is dismissed, and a page may always be left. */
  function answerDialogs(page: ShownPage): void {
    const { session } = page;
    session.on('Page.javascriptDialogOpening', async (dialog) => {
      // Null dismisses and a text accepts: out of sight, a `confirm` is sent `accept: false`,
      // while `beforeunload` is accepted with an empty text. A failed question to the main window
      // gets the same answer.
      const unseen = dialog.type === 'beforeunload' ? '' : null;
      const answer =
        shown?.page === page ? await mainPage.call(calls.askPageDialog, dialog).catch(() => unseen) : unseen;
      ignoreFailure(session.send('Page.handleJavaScriptDialog', { accept: answer !== null, promptText: answer ?? '' }));
    });
    const withdraw = () => shown?.page === page && mainPage.tell(calls.cancelQuestion);
    session.on('Page.javascriptDialogClosed', withdraw);
    // Only the top frame has no `parentId`, so a navigating iframe leaves the question open.
    session.on('Page.frameNavigated', ({ frame }) => frame.parentId || withdraw());
  }

  // The press must reach the page first, since only then can the script find a list that it
  // opened. Waiting takes time, so whether the page is still shown is checked again before asking.
  // Null means that nothing was chosen.
  async function point(page: ShownPage, input: calls.MouseInput): Promise<void> {
    await page.session.send('Input.dispatchMouseEvent', input);
    if (input.type !== 'mousePressed' || input.button !== 'left') return;
    const list = (await page.runAside(OPENED_LIST_SCRIPT)) as calls.DropDown | null;
    const index = list && shown?.page === page ? await mainPage.call(calls.askDropDown, list) : null;
    if (index !== null) await page.runAside(chooseOptionScript(Number(index)));
  }

  function type(send: (session: Session) => Promise<unknown>): void {
    if (!shown) return;
    shown.frames.noteTyping();
    ignoreFailure(send(shown.page.session));
  }

  mainPage.on('disconnected', () => hide(shown?.page));
  mainPage.answer(calls.sendMouse, (input) => shown && ignoreFailure(point(shown.page, input)));
  mainPage.answer(calls.sendKey, (input) => type((session) => session.send('Input.dispatchKeyEvent', input)));
  mainPage.answer(calls.insertText, (text) => type((session) => session.send('Input.insertText', { text })));
  mainPage.answer(calls.composeText, (text) => {
    // Both ends of the selection lie behind the text, so for two letters the caret stands at 2.
    const composition = { text, selectionStart: text.length, selectionEnd: text.length };
    type((session) => session.send('Input.imeSetComposition', composition));
  });
  mainPage.answer(calls.readSelection, async () => String((await shown?.page.runAside(SELECTION_SCRIPT)) ?? ''));

  return { show, hide, place, answerDialogs };
}
