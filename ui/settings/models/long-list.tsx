/*
 * Wraps the kit's virtual list for model rows. A virtual list keeps only part of its rows in the
 * page, so each row states its position and the full count: the first of 300 says 1 and 300.
 */
import type { ModelListEntry } from '#bridge';
import { VirtualList, type VirtualListProps } from '#ui/kit';
import styles from './models.module.css';

export const idOfModel = ({ id }: ModelListEntry) => id;

/** One import can bring thousands of models. All rows are `rowHeight` high. */
export function LongList<Item>({ children, ...list }: VirtualListProps<Item>) {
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
