// Where a key was pressed decides whether the application may have it.

const LOCAL_SURFACES = '[data-terminal-id], [data-keyboard-scope="local"]';

interface ShortcutContext {
  /** A modal dialog shows, or the key was pressed in a dialog or menu. */
  dialog: boolean;
  /** In a terminal, or another view that wants every key. */
  localSurface: boolean;
  editable: boolean;
  /** The one field in which shortcuts work. */
  composer: boolean;
}

export function shortcutContext({ target }: KeyboardEvent): ShortcutContext {
  const liesIn = (selector: string) => target instanceof Element && target.closest(selector) !== null;
  const modalShows = [...document.querySelectorAll('[aria-modal="true"]')].some((modal) => modal.checkVisibility());
  return {
    dialog: modalShows || liesIn('[role="dialog"], [role="menu"]'),
    localSurface: liesIn(LOCAL_SURFACES),
    editable: isEditableTarget(target),
    composer: liesIn('[aria-label="Message Oskavel"]'),
  };
}

export function canHandleAppShortcut({ dialog, localSurface, editable, composer }: ShortcutContext): boolean {
  return !dialog && !localSurface && (!editable || composer);
}

function isEditableTarget(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable);
}
