/*
 * Shows the branch, the changed files and the selected diff of one task. The panel creates a
 * single review object; the parts below read its store and call its methods, and nothing is passed
 * back up. A refresh runs on mounting and whenever the workspace revision or the value from
 * `useCommitsAndPushes` changes. The question before a discard is drawn for as long as the store
 * says `asking`.
 */
import { GitBranch, RefreshCw } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { Button, Icon, IconButton, StateLine, showInvisible, Toolbar, useOverlay } from '#ui/kit';
import { useUiStore } from '#ui/state';
import { useCommitsAndPushes } from '../actions';
import { ChangedFiles } from './changed-files';
import { DiffLines } from './diff-lines';
import { createLocalReview, type LocalReview } from './local-review';
import styles from './review.module.css';

/** Made anew for each task. */
export function LocalReviewPanel({ taskId }: { taskId: string | null }) {
  // The function runs at mounting only, so a different `taskId` given to a mounted panel does not
  // reach the review.
  const [review] = useState(() => createLocalReview(taskId));
  const { status, error, loading, selection, asking } = useStore(review.store);
  const revision = useUiStore((ui) => ui.workspaceContextRevision);
  const commitsAndPushes = useCommitsAndPushes();
  const branch = showInvisible(status?.branch ?? '…');

  useEffect(() => void review.refresh(), [review, revision, commitsAndPushes]);

  // `!!` turns a count of 0 into false. Without it React would draw the 0.
  return (
    <>
      <Toolbar ruled className={styles.branch}>
        <Icon icon={GitBranch} size="sm" tone="muted" />
        <code className="truncate" title={branch}>
          {branch}
        </code>
        {!!status?.ahead && <span className="caption">↑{status.ahead}</span>}
        {!!status?.behind && <span className="caption">↓{status.behind}</span>}
        <IconButton icon={RefreshCw} iconSize="sm" label="Refresh" className="push" onClick={review.refresh} />
      </Toolbar>
      <div className={styles.review}>
        <div className={styles.files} aria-busy={loading}>
          {error && <StateLine state="error">{error}</StateLine>}
          {loading && !status && <StateLine state="loading">Loading changes…</StateLine>}
          {status?.files.length === 0 && <StateLine>No changes — clean working tree.</StateLine>}
          {status && <ChangedFiles files={status.files} selection={selection} review={review} />}
        </div>
        <section className={styles.diff} aria-label="Diff">
          {asking && selection && <DiscardQuestion path={selection.path} review={review} />}
          <SelectedDiff review={review} />
        </section>
      </div>
    </>
  );
}

function SelectedDiff({ review }: { review: LocalReview }) {
  const { selection, diff, error } = useStore(review.store);
  // A failed refresh leaves the selection in the store, so the error has to be checked as well.
  if (!selection || error) return <StateLine fill>Select a file to view its diff.</StateLine>;
  // Selecting a file clears the diff, but a refresh does not: the old text stays until the new one
  // arrives.
  if (!diff) {
    return (
      <StateLine fill state="loading">
        Loading diff…
      </StateLine>
    );
  }
  const text = diff.success ? diff.data.diff || '(no diff)' : `# error\n${diff.error}`;
  return <DiffLines text={text} onFix={review.sendHunk} />;
}

/** It stands above the diff: a dialog would cover what is about to be lost, and keep it from being scrolled. */
function DiscardQuestion({ path, review }: { path: string; review: LocalReview }) {
  const box = useRef<HTMLDivElement>(null);
  const question = `Discard changes to ${showInvisible(path)}? This is irreversible.`;
  useOverlay(box, { layer: 'drawer', onEscape: review.keepShown });
  // A layout effect is cleaned up before its elements leave the page. In a plain effect the focus
  // would already be lost by then, and `contains` could not tell that it had been in here.
  useLayoutEffect(() => {
    // Must be read before the next focus call, while the button that asked still has the focus.
    const opener = document.activeElement as HTMLElement;
    const shown = box.current;
    // The first button is Cancel, so pressing Enter straight away discards nothing.
    shown?.querySelector('button')?.focus();
    return () => {
      // The user may have gone on elsewhere without answering.
      if (shown?.contains(document.activeElement)) opener.focus({ preventScroll: true });
    };
  }, []);
  // `detail` counts clicks in quick succession and is 0 for the keyboard: 0 and 1 discard, 2 does
  // not.
  return (
    <div ref={box} role="alertdialog" aria-label={question} className={styles.question} data-tone="error">
      <p className="break">{question}</p>
      <Button variant="secondary" size="sm" onClick={review.keepShown}>
        Cancel
      </Button>
      {/* The second half of a double click must not answer. */}
      <Button variant="danger" size="sm" onClick={(click) => click.detail < 2 && review.discardShown()}>
        Discard
      </Button>
    </div>
  );
}
