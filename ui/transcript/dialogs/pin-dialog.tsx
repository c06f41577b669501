/*
 * Collects a title and an optional summary, and marks a chapter at the given message through the
 * session bridge. The answer decides what follows: a failure shows its error and leaves the typed
 * text in state, a success names the chapter and empties both fields.
 */
import { useState } from 'react';
import type { Message } from '#bridge';
import { FormDialog, TextArea, TextField } from '#ui/kit';
import { request, toast } from '#ui/state';

/** Stays mounted while it is closed, and so keeps what the user has typed. */
export function PinDialog({ message, open, onClose }: { message: Message; open: boolean; onClose(): void }) {
  const [title, setTitle] = useState('');
  const [summary, setSummary] = useState('');
  const [busy, setBusy] = useState(false);
  if (!open) return null;

  async function pin() {
    setBusy(true);
    // Both texts are trimmed here, not while typing. A summary of blanks alone becomes null, so "
    // " is sent as no summary.
    const answer = await request(
      window.api.session.markChapter({
        conversationId: message.conversationId,
        anchorMessageId: message.id,
        title: title.trim(),
        summary: summary.trim() || null,
      }),
    );
    setBusy(false);
    // Closes before the answer is looked at, so also after a failure. The text is then still there
    // when the dialog is opened again.
    onClose();
    if (!answer.success) return void toast.error(answer.error || 'Pin failed');
    toast.success(`Pinned chapter: ${answer.data.title}`);
    setTitle('');
    setSummary('');
  }

  return (
    <FormDialog
      title="Pin as memory chapter"
      width={360}
      submitText={busy ? 'Pinning…' : 'Pin chapter'}
      canSubmit={title.trim() !== ''}
      busy={busy}
      onSubmit={pin}
      onClose={onClose}
      closeOnBackdrop={false}
    >
      <TextField
        label="Title"
        placeholder="e.g. Schema migration plan"
        autoFocus
        disabled={busy}
        value={title}
        onChange={setTitle}
      />
      <TextArea
        label="Summary (optional)"
        placeholder="One-line note shown on hover…"
        rows={3}
        disabled={busy}
        value={summary}
        onChange={setSummary}
      />
    </FormDialog>
  );
}
