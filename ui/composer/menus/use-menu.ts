import { useRef, useState } from 'react';

/** Ties a button of the composer's toolbar to the menu that opens above it. */
export function useMenu() {
  const ref = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const close = () => setOpen(false);

  return {
    button: { ref, 'aria-haspopup': 'menu', 'aria-expanded': isOpen, onClick: () => setOpen(!isOpen) } as const,
    popover: { anchorRef: ref, open: isOpen, onClose: close, align: 'top-start' } as const,
    open: () => setOpen(true),
    close,
    /** The handler of a row that closes the menu. */
    closeAnd: (action: () => unknown) => () => {
      close();
      action();
    },
  };
}
