import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';

/** Whether a row shows its rename form. When the form goes, the focus returns to the button of `nameRef`. */
export function useRenaming() {
  const [renaming, setRenaming] = useState(false);
  const nameRef = useRef<HTMLButtonElement>(null);

  function stopRenaming() {
    flushSync(() => setRenaming(false));
    // A slow save must not take the focus from where the user has gone since.
    if (document.activeElement?.matches('body, [role="dialog"]')) nameRef.current?.focus({ preventScroll: true });
  }

  return { renaming, nameRef, startRenaming: () => setRenaming(true), stopRenaming };
}
