/*
 * Shows a banner with the two ways to deal with held-back code, and gives the text either to
 * `attachPastedText` under the owner or to `insertAtCaret` in the field. Both choices and the
 * dismissal end in `closeAfter`.
 */
import { ClipboardPaste } from 'lucide-react';
import { Banner, Button } from '#ui/kit';
import type { DraftOwner } from '#ui/state';
import { insertAtCaret, type MessageField } from '../input/field';
import { attachPastedText } from './paste';

interface PasteOfferProps {
  text: string;
  owner: DraftOwner;
  field: MessageField;
  onClose(): void;
}

/** Asks where the code that was held back from a paste should go. */
export function PasteOffer({ text, owner, field, onClose }: PasteOfferProps) {
  // Without an action this only dismisses, and the text goes nowhere. The field gets the focus
  // back in either case.
  function closeAfter(action?: () => void): void {
    action?.();
    field.focus();
    onClose();
  }

  const choices = (
    <>
      <Button size="sm" variant="secondary" onClick={() => closeAfter(() => attachPastedText(text, owner))}>
        Paste as attachment
      </Button>
      <Button size="sm" onClick={() => closeAfter(() => insertAtCaret(field, text))}>
        Paste inline
      </Button>
    </>
  );
  return (
    <Banner icon={ClipboardPaste} actions={choices} onDismiss={() => closeAfter()}>
      That looks like code ({text.length.toLocaleString()} chars). Attach it as a file or paste inline?
    </Banner>
  );
}
