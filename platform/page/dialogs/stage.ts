// Where the dialogs stand: a closed shadow root, out of reach of the interface's scripts and styles. The browser's
// modal dialog makes the rest of the page inert and gives the focus back; the stage keeps the events from it too.

import { suppressBrowserKey } from '../guards';
import { element } from './elements';
import { STYLES } from './styles';

/** Caught at the window, ahead of every listener of the interface. Their default actions still happen. */
const CAPTURED = ['keydown', 'keypress', 'keyup', 'copy', 'cut', 'paste'];
/** The dialog's own elements need these, so they end only on their way back up. */
const CONTAINED = 'pointerdown pointerup mousedown mouseup click dblclick contextmenu wheel input dragenter dragleave';

export interface Modal {
  dialog: HTMLDialogElement;
  cancel(): void;
  /** Answers whether it took the key. */
  onKey(event: KeyboardEvent, focused: Element | null): boolean;
}

export type Stage = ReturnType<typeof createStage>;

/** Must be called before any code of the interface runs. */
export function createStage() {
  const host = element('div');
  const root = host.attachShadow({ mode: 'closed' });
  root.append(element('style', {}, STYLES));
  /** A chooser may have a question on top of it. */
  const modals: Modal[] = [];

  function capture(event: Event): void {
    const modal = modals.at(-1);
    if (!modal) return;
    event.stopImmediatePropagation();
    if (!event.isTrusted || !(event instanceof KeyboardEvent) || event.type !== 'keydown' || event.isComposing) return;
    if (takeKey(modal, event, root.activeElement)) event.preventDefault();
    else suppressBrowserKey(event);
  }

  for (const name of CAPTURED) addEventListener(name, capture, true);
  for (const name of CONTAINED.split(' ')) host.addEventListener(name, (event) => event.stopPropagation());
  host.addEventListener('dragover', (event) => {
    event.stopPropagation();
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  });

  return {
    /** Shows what `build` makes, until that calls `close` with the answer. */
    show<Answer>(build: (close: (answer: Answer) => void) => Modal): Promise<Answer> {
      return new Promise((resolve) => {
        const modal = build((answer) => {
          if (!modals.includes(modal)) return;
          modals.splice(modals.indexOf(modal), 1);
          modal.dialog.close();
          modal.dialog.remove();
          if (modals.length === 0) {
            host.remove();
            restoreCaret();
          }
          resolve(answer);
        });
        if (!host.isConnected) document.documentElement.append(host);
        root.append(modal.dialog);
        modal.dialog.onclose = modal.cancel;
        modal.dialog.showModal();
        modals.push(modal);
      });
    },
    isOnTop: (dialog: HTMLDialogElement) => modals.at(-1)?.dialog === dialog,
    cancelAll(): void {
      for (const modal of modals.toReversed()) modal.cancel();
    },
  };
}

/** The browser gives a text field its focus back but not its caret, and what is typed next would be lost. */
function restoreCaret(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  field.blur();
  field.focus();
}

function takeKey(modal: Modal, event: KeyboardEvent, focused: Element | null): boolean {
  // A key that is still down from the last answer must not give the next.
  if (event.repeat && (event.key === 'Enter' || event.key === 'Escape')) return true;
  if (modal.onKey(event, focused)) return true;
  if (event.key === 'Escape') modal.cancel();
  else if (event.key === 'Tab') moveFocus(modal.dialog, focused, event.shiftKey ? -1 : 1);
  else return false;
  return true;
}

/** Round and round: left to itself, the browser would move on to its own bars. */
export function moveFocus(within: Element, from: Element | null, step: 1 | -1): void {
  const all = within.querySelectorAll<HTMLElement>('button, input, select, [tabindex="0"]');
  const controls = [...all].filter((control) => control.offsetParent && !control.matches(':disabled'));
  const index = controls.indexOf(from as HTMLElement);
  controls.at(index < 0 ? Math.min(step, 0) : (index + step) % controls.length)?.focus();
}
