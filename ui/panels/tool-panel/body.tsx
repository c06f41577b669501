// The pieces that the bodies of several tools are laid out with.

import type { ComponentProps, ReactNode } from 'react';
import { Badge, classes, SectionHeader, StateLine, Toolbar, VirtualList } from '#ui/kit';
import styles from './body.module.css';

/** The row at the top of a body. It stays while the rest scrolls. */
export function BodyHeader({ children }: { children: ReactNode }) {
  return (
    <Toolbar ruled className={styles.header}>
      {children}
    </Toolbar>
  );
}

/** Takes the room below the header, and scrolls. */
export function BodyScroller({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={classes('stack', styles.scroller, className)} {...rest} />;
}

/** Its lists share the room and each scrolls by itself, so that one of thousands of rows buries no other. */
export function ListSections({ children }: { children: ReactNode }) {
  return <div className={styles.sections}>{children}</div>;
}

interface ListSectionProps<Item> {
  label: string;
  items: Item[];
  idOf(item: NoInfer<Item>): string;
  rowHeight: number;
  /** Stands in place of an empty list. Without it the whole section is left out then. */
  empty?: string;
  children(item: Item): ReactNode;
}

export function ListSection<Item>({ label, empty, children, ...list }: ListSectionProps<Item>) {
  const count = list.items.length;
  if (count === 0 && !empty) return null;
  return (
    <section className={styles.section} aria-label={label}>
      <SectionHeader label={label} trailing={count > 0 && <Badge variant="count">{count}</Badge>} />
      {count === 0 ? (
        <StateLine>{empty}</StateLine>
      ) : (
        <VirtualList role="list" gap={2} arrowKeys {...list}>
          {(item) => (
            // biome-ignore lint/a11y/useSemanticElements: the virtual list is no `ul`.
            <div role="listitem">{children(item)}</div>
          )}
        </VirtualList>
      )}
    </section>
  );
}
