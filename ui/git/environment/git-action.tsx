// One button for what comes next: a commit while anything is changed, then a push.

import { useEffect, useRef, useState } from 'react';
import { errorMessage } from '#bridge';
import { FormDialog, TextField } from '#ui/kit';
import { dataOf, type Environment, toast, useChatStore, useFormDraft } from '#ui/state';
import { useCommitsAndPushes, useOneAtATime } from '../actions';

/**
 * Picks the next step from the snapshot: changes lead to the commit dialog, otherwise commits that
 * are ahead lead straight to a push. The caller places the dialog that comes back with the label
 * and the handler.
 */
export function useEnvironmentGitAction({ snapshot, statusReady, refresh }: Environment) {
  const { cwd, hasChanges, ahead } = snapshot;
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  const { busy: committing, run } = useOneAtATime((error) => toast.error(errorMessage(error)));
  // The folder for which the dialog was opened. The selected task may change meanwhile.
  const [folder, setFolder] = useState<string | null>(null);
  // Kept per folder, so a message typed for one repository does not turn up in the dialog of
  // another.
  const draft = useFormDraft(['commit', folder], { message: '' });
  // A clean folder with nothing ahead has no next step. Two commits ahead enable the button as
  // "Push (2 ahead)"; with changes on top of them it says "Commit".
  const commitDisabled = !statusReady || isStreaming || committing || (!hasChanges && ahead === 0);

  // Ends the dialog for good, after a commit or on Cancel. Closing it in another way just resets
  // the folder, and the message waits for the next time.
  function finish(): void {
    draft.clear();
    setFolder(null);
  }

  async function report(outcome: string): Promise<void> {
    toast.success(outcome);
    // Counted before the refresh, so those who follow the count need not wait for the new status.
    useCommitsAndPushes.setState((count) => count + 1, true);
    await refresh();
  }

  // The folder is the dialog's own and not the snapshot's, which may belong to another task by
  // now.
  async function commit(cwd: string): Promise<void> {
    const message = draft.fields.message.trim();
    await dataOf(window.api.review.commit({ cwd, message, stageAll: true }), 'Commit failed');
    // Reached only after success. A failure throws above, so the dialog and the message stay for
    // another attempt.
    finish();
    await report('Committed');
  }

  async function push(): Promise<void> {
    await dataOf(window.api.review.push({ cwd }), 'Push failed');
    await report('Pushed');
  }

  const pushLabel = ahead > 0 ? `Push (${ahead} ahead)` : 'Commit or push';
  return {
    commitLabel: hasChanges ? 'Commit' : pushLabel,
    commitDisabled,
    // Opening the dialog takes no request, so only the push goes through run here; the commit does
    // so when the dialog is submitted.
    handleCommitOrPush: () => (hasChanges ? setFolder(cwd) : void run(push)),
    commitDialog: folder !== null && (
      <CommitDialog
        folder={folder}
        message={draft.fields.message}
        committing={committing}
        statusReady={statusReady}
        onChange={(message) => draft.patch({ message })}
        onSubmit={() => run(() => commit(folder))}
        onCancel={finish}
        onClose={() => setFolder(null)}
      />
    ),
  };
}

interface CommitDialogProps {
  folder: string;
  message: string;
  committing: boolean;
  statusReady: boolean;
  onChange(message: string): void;
  onSubmit(): void;
  onCancel(): void;
  onClose(): void;
}

function CommitDialog({ folder, message, committing, statusReady, ...on }: CommitDialogProps) {
  const field = useRef<HTMLInputElement>(null);
  // The field loses the focus while it is disabled, and needs it back after a failure.
  useEffect(() => {
    // Runs on opening as well, when nothing is being committed, and so gives the field its first
    // focus.
    if (!committing) field.current?.focus();
  }, [committing]);

  return (
    <FormDialog
      title="Commit changes"
      width={448}
      submitText={committing ? 'Committing…' : 'Commit'}
      canSubmit={statusReady && message.trim() !== ''}
      busy={committing}
      onSubmit={on.onSubmit}
      onClose={on.onClose}
      onCancel={on.onCancel}
      closeOnBackdrop={false}
    >
      <p className="hint break">
        <code>{folder}</code>
      </p>
      <TextField
        ref={field}
        label="Commit message"
        hint="All changed and untracked files in this repository will be staged."
        value={message}
        disabled={committing}
        onChange={on.onChange}
      />
    </FormDialog>
  );
}
