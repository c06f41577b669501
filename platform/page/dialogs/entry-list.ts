// The list of a folder's entries. Only the rows in sight exist, so a huge folder costs no more than a small one.

import type { Entry } from '../../dialogs/calls';
import { element, icon } from './elements';
import { ROW_HEIGHT_PX } from './styles';

/** More than the tallest dialog shows, with some to spare on both sides for scrolling. */
const DRAWN_ROWS = 48;
/**
 * Of the 48 drawn rows, 12 lie above the first visible one, which leaves 36 from there downwards.
 */
const ROWS_ABOVE = 12;
/** Letters typed within this time make one name to look for. */
const TYPE_AHEAD_MS = 800;

interface ListOptions {
  multiple: boolean;
  onSelect(): void;
  onActivate(entry: Entry): void;
}

export function createEntryList({ multiple, onSelect, onActivate }: ListOptions) {
  const rows = element('div', { role: 'presentation' });
  const list = element('div', { className: 'entries', role: 'listbox', ariaLabel: 'Contents', tabIndex: 0 }, rows);
  list.ariaMultiSelectable = String(multiple);
  let entries: Entry[] = [];
  // Holds positions in `entries`, so it has to be cleared whenever the entries are replaced.
  let selected = new Set<number>();
  /** The row that the keys act on, and the one where a range begins. */
  let cursor = -1;
  let anchor = 0;
  let typed = { text: '', at: 0 };

  // Draws the window of rows around the scroll position. Scrolled to row 100, it starts at row 88
  // and ends with row 135, and padding takes the place of the 88 rows before them.
  function draw(): void {
    const first = Math.max(0, Math.floor(list.scrollTop / ROW_HEIGHT_PX) - ROWS_ABOVE);
    rows.style.paddingTop = `${first * ROW_HEIGHT_PX}px`;
    rows.replaceChildren(...entries.slice(first, first + DRAWN_ROWS).map((entry, at) => row(entry, first + at)));
    showSelection();
  }

  function row(entry: Entry, index: number): HTMLElement {
    return element(
      'div',
      {
        id: `entry-${index}`,
        role: 'option',
        ariaPosInSet: String(index + 1),
        ariaSetSize: String(entries.length),
        onclick: (event) => pick(index, event.shiftKey ? 'range' : withCommand(event) ? 'toggle' : 'only'),
        // With a modifier held, the two clicks have only changed the selection, and nothing is
        // activated.
        ondblclick: (event) => event.shiftKey || withCommand(event) || onActivate(entry),
      },
      icon(entry.isFolder ? 'folder' : 'file'),
      element('span', { title: entry.name }, entry.name),
    );
  }

  /** Changes the rows in place: one that was replaced between two clicks would miss its double click. */
  function showSelection(): void {
    for (const drawn of rows.children) {
      // The position is written counting from 1 in `row`, and is turned back into an index here.
      const index = Number(drawn.ariaPosInSet) - 1;
      drawn.ariaSelected = String(selected.has(index));
      drawn.classList.toggle('cursor', index === cursor);
    }
    list.setAttribute('aria-activedescendant', cursor < 0 ? '' : `entry-${cursor}`);
  }

  // Moves the cursor to the index, clamped to the list, so callers may overshoot. "keep" moves the
  // cursor alone, and "range" leaves the anchor where it was, so that a later range starts there
  // again. In a single-choice list a range acts as "only".
  function pick(index: number, how: 'only' | 'range' | 'toggle' | 'keep'): void {
    if (entries.length === 0) return;
    cursor = Math.min(Math.max(index, 0), entries.length - 1);
    if (how === 'range' && multiple) selectRange(anchor, cursor);
    else if (how !== 'keep') {
      anchor = cursor;
      // Read before the set is cleared; otherwise toggling the selected row of a single-choice
      // list could never deselect it.
      const leaves = how === 'toggle' && selected.has(cursor);
      if (how !== 'toggle' || !multiple) selected.clear();
      if (leaves) selected.delete(cursor);
      else selected.add(cursor);
    }
    revealCursor();
    showSelection();
    onSelect();
  }

  function selectRange(from: number, to: number): void {
    // Works in both directions: from 5 to 2 gives a length of 4 starting at 2, so rows 2 to 5.
    selected = new Set(Array.from({ length: Math.abs(to - from) + 1 }, (_, at) => Math.min(from, to) + at));
  }

  function revealCursor(): void {
    const top = cursor * ROW_HEIGHT_PX;
    // Scrolls no further than needed. With rows of 20 px in a list 100 px high, row 10 has its top
    // at 200: a scroll position of 0 becomes 120, one of 300 becomes 200, and one of 150 stays.
    list.scrollTop = Math.min(top, Math.max(list.scrollTop, top + ROW_HEIGHT_PX - list.clientHeight));
  }

  function typeAhead(letter: string, at: number): void {
    // The time runs from the previous letter, not the first, and a letter that finds nothing still
    // joins the text.
    typed = { text: (at - typed.at < TYPE_AHEAD_MS ? typed.text : '') + letter.toLowerCase(), at };
    const found = entries.findIndex(({ name }) => name.toLowerCase().startsWith(typed.text));
    if (found >= 0) pick(found, 'only');
  }

  function onKey(event: KeyboardEvent): boolean {
    const { key, timeStamp } = event;
    const page = Math.floor(list.clientHeight / ROW_HEIGHT_PX);
    const all = entries.length;
    // Home and End overshoot by the whole length and rely on the clamping in `pick`. In an empty
    // list their step is 0, so they fall through and count as unhandled.
    const step = { ArrowUp: -1, ArrowDown: 1, PageUp: -page, PageDown: page, Home: -all, End: all }[key];
    const entry = entries[cursor];
    if (step) pick(cursor + step, event.shiftKey ? 'range' : withCommand(event) ? 'keep' : 'only');
    else if (key === 'Enter' && entry) onActivate(entry);
    else if (key === ' ' && timeStamp - typed.at >= TYPE_AHEAD_MS) pick(cursor, 'toggle');
    else if (key === 'a' && withCommand(event) && multiple) {
      // Anchoring at the first row makes the range cover the whole list; the cursor ends on the
      // last row.
      anchor = 0;
      pick(all - 1, 'range');
    } else if (key.length === 1 && !withCommand(event)) typeAhead(key, timeStamp);
    else return false;
    return true;
  }

  list.onscroll = draw;
  return {
    element: list,
    onKey,
    // The entries come in list order, whatever order they were picked in.
    selection: () => entries.filter((_, index) => selected.has(index)),
    /** Nothing is selected afterwards, and the cursor stands on the entry named `at`. */
    show(next: Entry[], whenEmpty: string, at?: string): void {
      entries = next;
      selected.clear();
      typed = { text: '', at: 0 };
      // An absent name gives -1, which means no cursor; the next arrow key then lands on the first
      // row.
      cursor = entries.findIndex(({ name }) => name === at);
      anchor = Math.max(cursor, 0);
      list.dataset.note = entries.length === 0 ? whenEmpty : '';
      rows.replaceChildren();
      // Sets the full height and drops the old padding before scrolling, since the browser limits
      // `scrollTop` to the height that exists.
      rows.style.cssText = `height:${entries.length * ROW_HEIGHT_PX}px`;
      list.scrollTop = cursor * ROW_HEIGHT_PX - list.clientHeight / 2;
      // Drawn directly, because no scroll event comes when the scroll position stays the same.
      draw();
    },
  };
}

export function withCommand({ ctrlKey, metaKey }: KeyboardEvent | MouseEvent): boolean {
  return ctrlKey || metaKey;
}
