import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { PopoverAlign } from './position';

export type Menu = ReturnType<typeof useMenu>;

/** Ties a button to the menu that it opens. */
export function useMenu(align: PopoverAlign) {
  const ref = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);

  return {
    button: { ref, 'aria-haspopup': 'menu', 'aria-expanded': isOpen, onClick: () => setOpen(!isOpen) } as const,
    popover: { anchorRef: ref, open: isOpen, onClose: close, align },
    open: () => setOpen(true),
    close,
    /** The handler of a row that closes the menu. The focus is back on the button before the action may take it. */
    closeAnd: (action: () => unknown) => () => {
      flushSync(close);
      action();
    },
  };
}
