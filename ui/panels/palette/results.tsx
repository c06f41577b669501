// The list of a palette. The focus stays in the search field, and a highlight moves through the rows.

import { type ComponentProps, type KeyboardEvent, useId, useState } from 'react';
import { claimKey, MenuRow, takesKey, VirtualList } from '#ui/kit';
import styles from './palette.module.css';

const ROW_HEIGHT = 28;

interface Options<Item> {
  items: readonly Item[];
  idOf(item: Item): string;
  /** What the items were searched with. When it changes, the highlight returns to the first row. */
  search: string;
  onChoose(item: Item): void;
}

export function useResults<Item>(options: Options<Item>) {
  const { items, idOf, search, onChoose } = options;
  // The search field and the list find each other by ids built on this one. Results must give its
  // rows the same listId-index form that field points to.
  const listId = useId();
  // Rows arrive late and move the others, so the highlight holds on to the item that the user has moved it to.
  const [moved, setMoved] = useState<{ search: string; id: string; index: number }>();
  // Set while rendering, so that React renders again at once and the highlight of the former
  // search does not reach the screen.
  if (moved && moved.search !== search) setMoved(undefined);

  // Looks the item up afresh at each render: if it was highlighted in row 4 and two rows arrive
  // above it, the highlight is now in row 6. If the item has gone, the row where it was
  // highlighted is used, or the last row of a shorter list. An empty list gives -1.
  const found = moved ? items.findIndex((item) => idOf(item) === moved.id) : 0;
  const index = Math.min(found < 0 ? (moved?.index ?? 0) : found, items.length - 1);

  // An index beyond either end finds no item, so the arrows stop there and do not wrap. The item
  // already held is skipped, since the mouse calls this at every move.
  function highlight(index: number): void {
    const item = items[index];
    if (item !== undefined && idOf(item) !== moved?.id) setMoved({ search, id: idOf(item), index });
  }

  function handleKey(event: KeyboardEvent): void {
    if (!takesKey(event)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const item = items[index];
    // Enter on a focused button that is not a row of the list is left to that button.
    const pressesButton = event.target instanceof HTMLButtonElement && event.target.role !== 'option';
    if (step) {
      claimKey(event);
      highlight(index + step);
    } else if (event.key === 'Enter' && item !== undefined && !pressesButton) {
      claimKey(event);
      onChoose(item);
    }
  }

  const field = {
    role: 'combobox',
    'aria-expanded': true,
    'aria-autocomplete': 'list',
    'aria-controls': listId,
    'aria-activedescendant': index < 0 ? undefined : `${listId}-${index}`,
  } as const;

  return { ...options, listId, index, highlight, handleKey, field };
}

interface ResultsProps<Item> {
  label: string;
  results: ReturnType<typeof useResults<Item>>;
  row(item: Item): ComponentProps<typeof MenuRow>;
}

/**
 * The key gives each search a list of its own, so nothing of the former list's state, such as its
 * scroll position, carries over. Preventing the default of mouse down keeps the focus in the
 * search field when a row is clicked. The props from row come last and win over those set here.
 */
export function Results<Item>({ label, results, row }: ResultsProps<Item>) {
  const { items, idOf, search, listId, index: current, highlight, onChoose } = results;
  return (
    <VirtualList
      key={search}
      id={listId}
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      className={items.length > 0 ? styles.results : undefined}
      items={items}
      idOf={idOf}
      rowHeight={ROW_HEIGHT}
      currentIndex={current < 0 ? undefined : current}
      onMouseDown={(event) => event.preventDefault()}
    >
      {(item, index) => (
        <MenuRow
          id={`${listId}-${index}`}
          role="option"
          tabIndex={-1}
          active={index === current}
          aria-selected={index === current}
          aria-posinset={index + 1}
          aria-setsize={items.length}
          onMouseMove={() => highlight(index)}
          onSelect={() => onChoose(item)}
          {...row(item)}
        />
      )}
    </VirtualList>
  );
}
