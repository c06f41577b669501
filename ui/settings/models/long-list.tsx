import type { ComponentProps } from 'react';
import { VirtualList } from '#ui/kit';
import styles from './models.module.css';

/** One import can bring thousands of models. All rows are `rowHeight` high. */
export function LongList<Item>({ children, ...list }: ComponentProps<typeof VirtualList<Item>>) {
  return (
    <VirtualList role="list" className={styles.scroller} {...list}>
      {(item, index) => (
        <li
          className={styles.item}
          style={{ height: list.rowHeight }}
          aria-posinset={index + 1}
          aria-setsize={list.items.length}
        >
          {children(item, index)}
        </li>
      )}
    </VirtualList>
  );
}
