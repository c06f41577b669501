/*
 * Pairs a list row with a popover anchored to it and owns the open state. The children are called
 * even while closed and must honour `open`. Caller props come last, so they can replace the
 * defaults, `onClick` included.
 */
import { type ComponentProps, type ReactNode, useRef, useState } from 'react';
import { Caret, ListRow } from '#ui/kit';
import type { PopoverProps } from '../environment/branch-picker';

/** A row that opens and closes a popover beneath it. */
export function PopoverRow({
  children,
  ...row
}: ComponentProps<typeof ListRow> & { children(popover: PopoverProps): ReactNode }) {
  const anchorRef = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  return (
    <>
      <ListRow
        ref={anchorRef}
        aria-haspopup="dialog"
        aria-expanded={open}
        trailing={<Caret />}
        onClick={() => setOpen(!open)}
        {...row}
      />
      {children({ open, anchorRef, onClose: () => setOpen(false) })}
    </>
  );
}
