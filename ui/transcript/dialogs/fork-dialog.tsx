/*
 * Asks how a conversation is to be forked from one message, then hands the seed, the workspace and
 * the attachment choice to the chat store. The choices are local state, so nothing reaches the
 * store before the form is submitted. While the store works, the form is marked busy, and it
 * closes once the store has finished.
 */
import { useState } from 'react';
import type { Message } from '#bridge';
import { Checkbox, FormDialog, Select } from '#ui/kit';
import { useChatStore } from '#ui/state';

/** Stays mounted while it is closed, and so keeps the user's choices. */
export function ForkDialog({ message, open, onClose }: { message: Message; open: boolean; onClose(): void }) {
  const [seedKind, setSeedKind] = useState<'message' | 'none'>('message');
  const [workspaceMode, setWorkspaceMode] = useState<'current' | 'inherit' | 'none'>('current');
  const [includeRagAttachments, setIncludeRagAttachments] = useState(true);
  const [busy, setBusy] = useState(false);
  // Stands below the hooks, since React needs the same hooks in the same order whether the dialog
  // is open or closed.
  if (!open) return null;

  async function create() {
    if (busy) return;
    setBusy(true);
    // Awaited, so that the form stays on screen and busy until the store's call has settled.
    await useChatStore.getState().forkFromMessage(message.id, { seedKind, workspaceMode, includeRagAttachments });
    setBusy(false);
    onClose();
  }

  return (
    <FormDialog
      title="Fork from message"
      width={360}
      submitText="Create"
      busy={busy}
      onSubmit={create}
      onClose={onClose}
      closeOnBackdrop={false}
    >
      <Select<typeof seedKind>
        label="Seed"
        value={seedKind}
        onChange={setSeedKind}
        options={[
          { value: 'message', label: 'Message' },
          { value: 'none', label: 'No seed' },
        ]}
      />
      <Select<typeof workspaceMode>
        label="Workspace"
        value={workspaceMode}
        onChange={setWorkspaceMode}
        options={[
          { value: 'current', label: 'Current' },
          { value: 'inherit', label: 'Source' },
          { value: 'none', label: 'None' },
        ]}
      />
      <Checkbox label="Include attached sources" checked={includeRagAttachments} onChange={setIncludeRagAttachments} />
    </FormDialog>
  );
}
