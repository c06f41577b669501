import type { ComponentProps, ReactNode } from 'react';
import { Button } from '../controls/button';
import { Dialog } from './dialog';

interface FormDialogProps extends Omit<ComponentProps<typeof Dialog>, 'footer'> {
  /** The text of the button that sends the form. */
  submitText: ReactNode;
  canSubmit?: boolean;
  /** It was sent, and can neither be closed nor sent again until the answer comes. */
  busy: boolean;
  onSubmit(): void;
  onClose(): void;
  /** For a form that forgets what was typed only when it is cancelled. */
  onCancel?(): void;
}

/** A form with the buttons "Cancel" and `submitText`. */
export function FormDialog({
  submitText,
  canSubmit = true,
  busy,
  onClose,
  onCancel = onClose,
  ...dialog
}: FormDialogProps) {
  return (
    <Dialog
      {...dialog}
      onClose={busy ? undefined : onClose}
      footer={
        <>
          <Button variant="secondary" disabled={busy} onClick={onCancel}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" busy={busy} disabled={!canSubmit}>
            {submitText}
          </Button>
        </>
      }
    />
  );
}
