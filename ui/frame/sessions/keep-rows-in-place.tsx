// A task that finishes a turn moves to the top and takes its whole project along. The browser's own scroll anchoring
// loses its hold then, because React moves the rows by taking them out of the document.

import { Component, type ReactNode, type RefObject } from 'react';

interface Props {
  scroller: RefObject<HTMLElement | null>;
  /** The place is kept whenever this changes. */
  rows: unknown;
  children: ReactNode;
}

type RowPlaces = { row: HTMLElement; top: number }[];

/** Scrolls along with the rows in sight. Only a class can measure just before React changes the document. */
export class KeepRowsInPlace extends Component<Props, object, RowPlaces> {
  override getSnapshotBeforeUpdate(before: Props): RowPlaces {
    if (before.rows === this.props.rows) return [];
    const list = this.props.scroller.current;
    // At the top, the user wants to see what is new.
    if (!list?.scrollTop) return [];
    const { scrollTop, clientHeight } = list;
    return [...list.querySelectorAll('li')]
      .map((row) => ({ row, top: row.offsetTop - scrollTop }))
      .filter(({ top }) => top >= 0 && top < clientHeight);
  }

  override componentDidUpdate(_props: Props, _state: object, inSight: RowPlaces): void {
    // The median follows the many rows that stayed together, and not the one that left for the top.
    const wanted = inSight.filter(({ row }) => row.isConnected).map(({ row, top }) => row.offsetTop - top);
    const scrollTop = wanted.sort((a, b) => a - b)[Math.floor(wanted.length / 2)];
    const list = this.props.scroller.current;
    if (list && scrollTop !== undefined && scrollTop !== list.scrollTop) list.scrollTop = scrollTop;
  }

  override render() {
    return this.props.children;
  }
}
