import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual';
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react';
import styles from './models.module.css';

interface LongListProps<Item> extends Omit<ComponentProps<'ul'>, 'children'> {
  items: readonly Item[];
  idOf(item: Item): string;
  rowHeight: number;
  /** This row is brought into view, and stays in the document however far the list is scrolled. */
  currentIndex?: number;
  children(item: Item): ReactNode;
}

/** A scrolling box that draws only the rows in sight: one import can bring thousands of models. */
export function LongList<Item>({ items, idOf, rowHeight, currentIndex, children, ...list }: LongListProps<Item>) {
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    overscan: 8,
    rangeExtractor(range) {
      const inSight = defaultRangeExtractor(range);
      if (currentIndex === undefined || inSight.includes(currentIndex)) return inSight;
      return [...inSight, currentIndex].sort((a, b) => a - b);
    },
  });

  useEffect(() => {
    if (currentIndex !== undefined) rows.scrollToIndex(currentIndex);
  }, [rows, currentIndex]);

  return (
    <div ref={scroller} className={styles.scroller}>
      <ul className={styles.list} style={{ height: items.length * rowHeight }} {...list}>
        {rows.getVirtualItems().map(({ index, start }) => {
          const item = items[index];
          return (
            item !== undefined && (
              <li
                key={idOf(item)}
                data-row
                aria-posinset={index + 1}
                aria-setsize={items.length}
                style={{ top: start, height: rowHeight }}
              >
                {children(item)}
              </li>
            )
          );
        })}
      </ul>
    </div>
  );
}
