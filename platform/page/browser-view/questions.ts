// What the frames leave out: a page's dialogs, and the list of a `<select>`. They stand inside the view, so that no
// page can block the interface with them, or pass one off as the program's.

import type { DropDown, PageDialog } from '../../view-browser/calls';
import { answerButton, element, textField } from '../dialogs/elements';

/**
 * A longer list scrolls: 30 options show 12 rows, 5 show 5, and a single one still gets 2.
 */
const MAX_LIST_ROWS = 12;

export function createQuestions(root: ShadowRoot, keyboard: HTMLElement) {
  // Set only while a question is open, so cancelling with none open does nothing.
  let cancelOpen: (() => void) | undefined;

  /** One at a time. `build` makes the content; the answer is null after Escape. */
  function ask<Answer>(build: (answer: (value: Answer | null) => void, cover: HTMLElement) => HTMLElement) {
    // The earlier question resolves to null here, before the new one sets `cancelOpen`; later, its
    // `answer` would clear the new question's entry.
    cancelOpen?.();
    return new Promise<Answer | null>((resolve) => {
      const cover = element('div', { className: 'cover' });
      function answer(value: Answer | null): void {
        cancelOpen = undefined;
        resolve(value);
        // Focus moves while the cover is still in place, because removing the focused control
        // would empty `root.activeElement`. Focus outside the view is left alone.
        if (root.activeElement) keyboard.focus({ preventScroll: true });
        cover.remove();
      }
      cancelOpen = () => answer(null);
      cover.onkeydown = (event) => {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        answer(null);
      };
      root.append(cover);
      // The cover is already attached at this point, since the drop-down measures itself against
      // it while being built.
      const first = build(answer, cover);
      // The user may be typing somewhere else.
      if (root.activeElement) first.focus({ preventScroll: true });
    });
  }

  const askPageDialog = ({ type, url, message, defaultPrompt }: PageDialog) =>
    ask<string>((answer, cover) => {
      const isLeaving = type === 'beforeunload';
      // A URL that does not parse, or has no host, such as about:blank, gives "This page says".
      const title = isLeaving ? 'Leave this page?' : `${(URL.canParse(url) && new URL(url).host) || 'This page'} says`;
      const field = type === 'prompt' ? textField('Answer', defaultPrompt) : undefined;
      // Without a field, accepting gives the empty string, which stays distinct from the null of
      // Cancel.
      const accept = () => answer(field?.value ?? '');
      field?.addEventListener('keydown', (event) => event.key === 'Enter' && !event.isComposing && accept());
      const ok = answerButton(isLeaving ? 'Leave' : 'OK', accept);
      cover.append(
        element(
          'section',
          { role: 'alertdialog', ariaLabel: title },
          element('h1', {}, title),
          element('p', {}, isLeaving ? 'Changes you made may not be saved.' : message),
          field,
          element('footer', {}, type !== 'alert' && answerButton('Cancel', () => answer(null)), ok),
        ),
      );
      return field ?? ok;
    });

  const askDropDown = ({ bounds, options, selectedIndex }: DropDown) =>
    ask<number>((answer, cover) => {
      // With a size of 1 it would be a drop-down itself.
      const size = Math.max(2, Math.min(options.length, MAX_LIST_ROWS));
      const rows = options.map(({ label, disabled, hidden }) => element('option', { disabled, hidden }, label));
      const list = element('select', { size, ariaLabel: 'Options' }, ...rows);
      // An index of -1 means that no row is selected, which counts as no answer.
      const choose = () => answer(list.selectedIndex < 0 ? null : list.selectedIndex);
      list.onclick = ({ target }) => target instanceof HTMLOptionElement && !target.disabled && choose();
      list.onkeydown = (event) => {
        if (event.key !== 'Enter' && event.key !== 'Tab') return;
        event.preventDefault();
        choose();
      };
      cover.onmousedown = (event) => {
        if (event.target !== cover) return;
        // The default action of the press would take the focus away from the keyboard field that
        // `answer` has just given it to.
        event.preventDefault();
        answer(null);
      };
      cover.append(list);
      list.selectedIndex = selectedIndex;
      // The width comes before the position, which depends on `offsetWidth` below.
      list.style.minWidth = `${Math.min(bounds.width, cover.clientWidth)}px`;
      const below = bounds.y + bounds.height;
      // The list opens downwards if it fits, otherwise upwards. With a control from 500 to 520, a
      // list 200 high and a cover 600 high, 720 is too low, so the top becomes 300. A negative top
      // is raised to 0.
      const top = below + list.offsetHeight <= cover.clientHeight ? below : bounds.y - list.offsetHeight;
      list.style.top = `${Math.max(0, top)}px`;
      list.style.left = `${Math.max(0, Math.min(bounds.x, cover.clientWidth - list.offsetWidth))}px`;
      return list;
    });

  return { askPageDialog, askDropDown, cancel: () => cancelOpen?.() };
}
