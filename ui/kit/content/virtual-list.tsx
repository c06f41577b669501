import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import {
  type ComponentProps,
  type KeyboardEvent,
  type ReactNode,
  useCallback,
  useEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { takesKey } from '../keys';
import { controlsIn } from '../overlay/focus';
import { classes } from '../styling';
import styles from './virtual-list.module.css';

export interface VirtualListProps<Item> extends Omit<ComponentProps<'div'>, 'children' | 'ref'> {
  items: readonly Item[];
  /** Give a function that stays the same: a new one makes the list place all its rows again. */
  idOf(item: Item): string | number;
  /** The usual height in pixels. Rows are measured when they are drawn, so they may differ and grow. */
  rowHeight: number;
  gap?: number;
  /** This row is brought into view, and stays in the document however far the list is scrolled. */
  currentIndex?: number;
  /** These rows stay in the document too, because they hold state that must not be lost. */
  keptIndexes?: number[];
  /** Up, down, Home and End move the focus from row to row. */
  arrowKeys?: boolean;
  children(item: Item, index: number): ReactNode;
}

/** A scrolling box that draws only the rows in sight, and the one that holds the focus. */
export function VirtualList<Item>({
  items,
  idOf,
  rowHeight,
  gap,
  currentIndex,
  keptIndexes = [],
  arrowKeys,
  className,
  children,
  ...box
}: VirtualListProps<Item>) {
  const scroller = useRef<HTMLDivElement>(null);
  const [focusedIndex, setFocusedIndex] = useState<number>();
  const kept = [currentIndex, focusedIndex, ...keptIndexes].filter(
    (index): index is number => index !== undefined && index in items,
  );

  const list = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => idOf(items[index] as Item), [items, idOf]),
    estimateSize: () => rowHeight,
    rangeExtractor: (range) => [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b),
    overscan: 8,
    gap,
  });

  useEffect(() => {
    if (currentIndex !== undefined) list.scrollToIndex(currentIndex);
  }, [list, currentIndex]);

  function moveFocus(event: KeyboardEvent, from: number): void {
    const to = { ArrowDown: from + 1, ArrowUp: from - 1, Home: 0, End: items.length - 1 }[event.key];
    // A box of text inside a row scrolls by these keys itself.
    if (to === undefined || !takesKey(event) || event.target instanceof HTMLPreElement) return;
    event.preventDefault();
    if (!(to in items)) return;
    flushSync(() => setFocusedIndex(to));
    const row = scroller.current?.querySelector<HTMLElement>(`[data-index="${to}"]`);
    if (row) controlsIn(row)[0]?.focus({ preventScroll: true });
    list.scrollToIndex(to);
  }

  return (
    <div ref={scroller} className={classes(styles.scroller, className)} {...box}>
      <div role="none" className={styles.rows} style={{ height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ key, index, start }) => (
          <div
            key={key}
            ref={list.measureElement}
            role="none"
            data-index={index}
            data-row
            style={{ top: start }}
            onFocus={() => setFocusedIndex(index)}
            onKeyDown={arrowKeys ? (event) => moveFocus(event, index) : undefined}
          >
            {children(items[index] as Item, index)}
          </div>
        ))}
      </div>
    </div>
  );
}
