// A dialog that asks for a decision appears when the back end wants it, often under hands that are busy with something
// else: the second half of a double click, or a blank meant for the composer, would answer it unread. So it takes no
// click and no key until one comes after a pause. For hands that were at rest, that is the very first.

import { useInsertionEffect, useLayoutEffect } from 'react';
import type { Off } from '#bridge';

const PAUSE_MS = 500;
const INPUTS = ['mousedown', 'mouseup', 'click', 'keydown', 'keyup'] as const;
/** Toasts, and the desktop's own dialogs, lie above a decision and keep their input. */
const ABOVE_DECISIONS = '[data-above-overlays], html > :not(body)';
const OWN_INPUT = 'iframe, html > [data-keyboard-scope]';

let lastInputAt = Number.NEGATIVE_INFINITY;
let openDialogs = 0;
let waitingForPause = false;
/** The rest of a double click would hit what the dialog has uncovered, such as the "OK" of a deletion. */
let closedSinceFirstClick = false;

/** Runs for the life of the window, because it must know the last input before a dialog. */
export function watchForHaste(): Off[] {
  return INPUTS.map((type) => {
    window.addEventListener(type, screenInput, true);
    return () => window.removeEventListener(type, screenInput, true);
  });
}

/** For a dialog that must not be answered by accident. */
export function useHasteGuard(): void {
  // What is typed into an artifact or a browser tab never reaches this window, so those hands count as busy.
  // Only this kind of effect runs before the dialog has taken the focus.
  useInsertionEffect(() => {
    if (document.activeElement?.matches(OWN_INPUT)) lastInputAt = performance.now();
  }, []);

  useLayoutEffect(() => {
    openDialogs++;
    waitingForPause = true;
    return () => {
      openDialogs--;
      closedSinceFirstClick = true;
      // The dialog beneath appears now.
      waitingForPause = openDialogs > 0;
    };
  }, []);
}

function screenInput(event: Event): void {
  // A held key begins to repeat only after a delay, which is no pause.
  const held = event instanceof KeyboardEvent && event.repeat;
  if (!held && event.timeStamp - lastInputAt >= PAUSE_MS) waitingForPause = false;
  lastInputAt = event.timeStamp;
  const clickCount = event instanceof MouseEvent ? event.detail : 0;
  if (event.type === 'mousedown' && clickCount === 1) closedSinceFirstClick = false;
  const hasty = waitingForPause || (closedSinceFirstClick && clickCount > 1);
  if (!hasty || (event.target instanceof Element && event.target.closest(ABOVE_DECISIONS))) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}
