import { type KeyboardEvent, type RefObject, useInsertionEffect, useLayoutEffect, useRef, useState } from 'react';

const CONTROLS = 'button, input, select, textarea, a[href], summary, iframe, [tabindex]';

/** What Tab stops at, in document order. */
export function controlsIn(root: Element): HTMLElement[] {
  return [...root.querySelectorAll<HTMLElement>(CONTROLS)].filter(
    (control) => control.tabIndex >= 0 && !control.matches(':disabled') && control.checkVisibility(),
  );
}

/** The key handler of a dialog's root: keeps Tab and Shift+Tab inside it. */
export function containDialogTab(event: KeyboardEvent<HTMLElement>): void {
  const target = event.target as Element;
  if (target.closest('[role="dialog"]') === event.currentTarget) wrapTab(event);
}

/** Leads Tab from the last control of the handler's element to the first, and Shift+Tab the other way. */
export function wrapTab(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab' || event.defaultPrevented || event.nativeEvent.isComposing) return;
  const root = event.currentTarget;
  const focused = event.target as HTMLElement;
  const controls = controlsIn(root);
  const ahead = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const isNextStop = (control: HTMLElement) =>
    focused.compareDocumentPosition(control) & ahead && !inOneRadioGroup(focused, control);
  if (focused !== root && controls.some(isNextStop)) return;
  event.preventDefault();
  (controls.at(event.shiftKey ? -1 : 0) ?? root).focus();
}

/** Tab leaves a group of radio buttons in one step. */
function inOneRadioGroup(first: Element, second: Element): boolean {
  const groupOf = (element: Element) => element.matches('[type="radio"]') && element.getAttribute('name');
  return Boolean(groupOf(first)) && groupOf(first) === groupOf(second);
}

/** Moves the focus into a dialog when it opens, keeps it there, and gives it back when the dialog closes. */
export function useDialogFocus(ref: RefObject<HTMLElement | null>, open: boolean): void {
  const [dialog, setDialog] = useState<HTMLElement | null>(null);
  const focusedBefore = usePreviousFocus(open);

  useLayoutEffect(() => setDialog(open ? ref.current : null));

  useLayoutEffect(() => {
    if (!dialog) return;
    const tookFocus = dialog.contains(document.activeElement);
    const opener = tookFocus ? focusedBefore.current : document.activeElement;
    if (!tookFocus) firstToFocus(dialog).focus();
    // A dialog that opens beneath another must leave the focus up there.
    else if (dialog.closest('[inert]')) returnFocus(opener);
    const stopHolding = holdFocus(dialog);
    return () => {
      stopHolding();
      returnFocus(opener);
    };
  }, [dialog, focusedBefore]);

  useLayoutEffect(() => {
    if (open && dialog) catchLostFocus(dialog);
  });
}

/** A control marked `autoFocus` takes the focus before any layout effect can see where it was. */
function usePreviousFocus(listening: boolean) {
  const previous = useRef<EventTarget | null>(null);
  useInsertionEffect(() => {
    if (!listening) return;
    const note = (event: FocusEvent) => {
      previous.current = event.relatedTarget;
    };
    document.addEventListener('focusin', note);
    return () => document.removeEventListener('focusin', note);
  }, [listening]);
  return previous;
}

function firstToFocus(dialog: HTMLElement): HTMLElement {
  const selected = dialog.querySelector<HTMLElement>('[aria-selected="true"]');
  return selected?.checkVisibility() ? selected : (controlsIn(dialog)[0] ?? dialog);
}

/** A button that is disabled or removed drops the focus onto the body, where the dialog's keys would be dead. */
function holdFocus(dialog: HTMLElement): () => void {
  let frame = 0;
  const checkSoon = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => catchLostFocus(dialog));
  };
  document.addEventListener('focusout', checkSoon);
  return () => {
    cancelAnimationFrame(frame);
    document.removeEventListener('focusout', checkSoon);
  };
}

function catchLostFocus(dialog: HTMLElement): void {
  if (document.activeElement === document.body) dialog.focus();
}

function returnFocus(opener: EventTarget | null): void {
  if (opener instanceof HTMLElement && opener !== document.body) {
    opener.focus();
    // An element that is gone, hidden or disabled has not taken it.
    if (document.activeElement === opener) return;
  }
  focusComposer();
}

export function focusComposer(): void {
  document.querySelector<HTMLElement>('[data-chat-input]')?.focus();
}
