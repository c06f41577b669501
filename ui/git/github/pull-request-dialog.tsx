// Pushes a branch and opens a pull request from it, in one action.

import { useState } from 'react';
import { create } from 'zustand';
import type { RepoLink } from '#bridge';
import { Banner, Button, Checkbox, Dialog, Link, showInvisible, TextArea, TextField, useIsShown } from '#ui/kit';
import { toast, useFormDraft, useUiStore } from '#ui/state';
import { CompareSummary } from './compare-summary';
import { github } from './github';
import styles from './github.module.css';

/** Fixed when the dialog opens. */
export interface PullRequestSubject {
  link: RepoLink;
  head: string;
  cwd: string;
  /**
   * Passed on with the creation request when the dialog was opened for a conversation.
   */
  conversationId?: string;
}

/**
 * Shown when the call succeeds but reports that nothing was pushed and gives no hint of its own.
 */
const PUSH_INCOMPLETE = 'Push did not complete — see Settings → GitHub for credential status.';

/** By repository and branch. A push goes on when its dialog closes, and must not be started twice. */
const useSubmissions = create<Record<string, 'pushing' | 'creating' | undefined>>(() => ({}));

/**
 * "Authentication failed" and a text with 401 or 403 match; one with 404 does not, since signing
 * in again is no answer to it.
 */
const looksLikeAuthFailure = (text: string) => /credentials|reconnect|authentication|40[13]/i.test(text);

/**
 * The typed fields live in a draft and the running step in useSubmissions, both by repository and
 * head, so they outlast this instance. The comparison base and the push error belong to the
 * instance and are lost when it closes.
 */
export function PullRequestDialog({
  link,
  head,
  cwd,
  conversationId,
  onClose,
}: PullRequestSubject & { onClose(): void }) {
  const opening = { base: link.defaultBranch, title: head, body: '', draft: false };
  const { fields, patch, clear } = useFormDraft(['pull-request', link.fullName, head], opening);
  // Kept apart from fields.base so that typing starts no comparison. Leaving the field copies the
  // base here in a new object, which compares again even if the text is the same.
  const [against, setAgainst] = useState({ base: fields.base });
  const [pushError, setPushError] = useState<string | null>(null);
  const key = `${link.fullName}:${head}`;
  const step = useSubmissions((submissions) => submissions[key]);
  // This is a function because push() has to ask after its await, when the dialog may be closed.
  const isOpen = useIsShown();

  async function handleSubmit(): Promise<void> {
    const base = fields.base.trim();
    if (!base) return toast.warning('Base branch is required.');
    if (base === head) return toast.warning('Create a branch first: base and head are the same.');
    if (await push()) await createPullRequest(base);
    // Reached after a refused push or creation too, so that another try is possible. No finally is
    // needed, because the github calls do not reject.
    useSubmissions.setState({ [key]: undefined });
  }

  /** Answers whether the action goes on. */
  async function push(): Promise<boolean> {
    useSubmissions.setState({ [key]: 'pushing' });
    // Removes the old banner, so a second failure mounts a new one, which scrolls into sight
    // again.
    setPushError(null);
    const answer = await github.pushBranch({
      cwd,
      branch: head,
      owner: link.owner,
      repo: link.name,
      setUpstream: true,
    });
    if (answer.success && answer.data.pushed) {
      // Closing the dialog does not recall the push. The toast tells that the branch arrived, and
      // the false answer keeps handleSubmit from creating the pull request.
      if (!isOpen()) toast.info('Branch pushed. No pull request was opened.');
      return isOpen();
    }
    // A closed dialog cannot show its banner, so the error goes to a toast instead.
    const report = isOpen() ? setPushError : toast.error;
    report(answer.success ? (answer.data.authHint ?? PUSH_INCOMPLETE) : answer.error);
    return false;
  }

  async function createPullRequest(base: string): Promise<void> {
    // From this step on the dialog cannot be closed or cancelled until the answer is there.
    useSubmissions.setState({ [key]: 'creating' });
    const answer = await github.createPullRequest({
      owner: link.owner,
      repo: link.name,
      title: fields.title.trim(),
      body: fields.body.trim() || undefined,
      head,
      base,
      draft: fields.draft,
      conversationId,
    });
    // A failure leaves the dialog open and the draft intact, so the user can submit the same text
    // again.
    if (!answer.success) return toast.error(`PR creation failed: ${answer.error}`);
    toast.success(`PR #${answer.data.number} created`);
    finish();
  }

  // Ends the draft as well as the dialog, after success and on "Cancel". Closing by onClose alone
  // keeps the text for the next opening.
  function finish(): void {
    clear();
    onClose();
  }

  // Skips finish() on purpose: the typed text must still be there when the user returns from
  // Settings.
  function reconnect(): void {
    onClose();
    useUiStore.getState().openSettings('github');
  }

  // What is typed after the click would not be sent, and then be cleared.
  const readOnly = step !== undefined;
  const submitLabel = fields.draft ? 'Push & open draft PR' : 'Push & open PR';
  return (
    <Dialog
      title={`New pull request — ${link.fullName}`}
      closeLabel="Close"
      width={600}
      onClose={step === 'creating' ? undefined : onClose}
      footer={
        <>
          <Link size="sm" className={styles.repositoryLink} onClick={() => github.openInBrowser(link.htmlUrl)}>
            Open repo in browser →
          </Link>
          <Button variant="secondary" disabled={step === 'creating'} onClick={finish}>
            Cancel
          </Button>
          <Button variant="primary" busy={readOnly} disabled={!fields.title.trim()} onClick={handleSubmit}>
            {step ? 'Creating…' : submitLabel}
          </Button>
        </>
      }
    >
      <div className={styles.branches}>
        <TextField
          label="Base"
          mono
          readOnly={readOnly}
          value={fields.base}
          onChange={(base) => patch({ base })}
          onBlur={() => setAgainst({ base: fields.base })}
        />
        <TextField label="Head" mono readOnly value={showInvisible(head)} />
        <CompareSummary link={link} head={head} against={against} />
      </div>
      <TextField
        autoFocus
        label="Title"
        readOnly={readOnly}
        value={fields.title}
        onChange={(title) => patch({ title })}
      />
      <TextArea
        label="Body (markdown)"
        rows={8}
        readOnly={readOnly}
        value={fields.body}
        onChange={(body) => patch({ body })}
      />
      <Checkbox
        label="Open as draft"
        disabled={readOnly}
        checked={fields.draft}
        onChange={(draft) => patch({ draft })}
      />
      {pushError && (
        <Banner
          ref={scrollIntoSight}
          tone="error"
          actions={
            looksLikeAuthFailure(pushError) && (
              <Button size="sm" variant="secondary" onClick={reconnect}>
                Reconnect GitHub
              </Button>
            )
          }
        >
          {pushError}
        </Banner>
      )}
    </Dialog>
  );
}

/** In a low window the end of the form lies below the edge. */
function scrollIntoSight(element: HTMLElement | null): void {
  // React passes null when the banner goes, hence the optional call. As the function is defined
  // outside the component, its identity is stable and a new render does not scroll again.
  element?.scrollIntoView({ block: 'center' });
}
