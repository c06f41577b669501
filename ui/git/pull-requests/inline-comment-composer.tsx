/*
 * Collects a review of one pull request, made of a summary, a verdict and any number of inline
 * comments, and posts it to GitHub in one request. The texts live in a form draft kept under the
 * pull request's identity, and each edit is a patch to that draft. Posting first checks the line
 * numbers, then asks GitHub for the current head commit, and sends the review only if that is
 * still the commit on screen. Afterwards the parent is told either that the pull request has moved
 * on or that the review was posted.
 */
import { X } from 'lucide-react';
import type { GitHubPullRequest, PullRequestRef, ReviewEvent } from '#bridge';
import { Button, IconButton, type Option, Select, TextArea, TextField } from '#ui/kit';
import { toast, useFormDraft } from '#ui/state';
import { github } from '../github/github';
import styles from './pull-requests.module.css';

interface CommentRow {
  id: string;
  path: string;
  /**
   * Kept as typed, so that half-written or invalid input survives; it becomes a number only when
   * the review is sent.
   */
  line: string;
  body: string;
}

interface ReviewDraft {
  summary: string;
  event: ReviewEvent;
  rows: CommentRow[];
  /** Kept with the texts, so that a form which is left and shown again cannot post them twice. */
  posting: boolean;
}

/**
 * The draft a pull request starts with. `COMMENT` is preselected, so approving or requesting
 * changes takes a deliberate choice.
 */
const EMPTY: ReviewDraft = { summary: '', event: 'COMMENT', rows: [], posting: false };

const EVENT_OPTIONS: Option<ReviewEvent>[] = [
  { value: 'COMMENT', label: 'Comment' },
  { value: 'APPROVE', label: 'Approve' },
  { value: 'REQUEST_CHANGES', label: 'Request changes' },
];

/**
 * Counts on across all composers in this module, so two rows added in different forms do not share
 * an id. The ids serve as React keys and are not sent to GitHub.
 */
let lastDraftId = 0;
const nextDraftId = () => `draft-${++lastDraftId}`;

/**
 * A row that lacks a path or a body is not sent, and does not keep the others from being sent.
 */
const isComplete = ({ path, body }: CommentRow) => path.trim() !== '' && body.trim() !== '';
/**
 * Accepts "12" and " 12 "; refuses "", "0", "-3", "1.5" and "1e3", as well as digits beyond the
 * safe integer range, which would be rounded to another line.
 */
const hasValidLine = ({ line }: CommentRow) => /^\d+$/.test(line.trim()) && Number.isSafeInteger(+line) && +line >= 1;

interface ComposerProps extends PullRequestRef {
  /** The head commit of the diff that is shown. The review is about this commit and no later one. */
  commitId: string | null;
  /** That diff is still on its way. */
  waiting: boolean;
  /**
   * Gets the pull request as just read, with its new head, so the parent can show the new diff
   * without asking again.
   */
  onOutdated(pull: GitHubPullRequest): void;
  onPosted(): void;
}

export function InlineCommentComposer({ owner, repo, number, commitId, waiting, onOutdated, onPosted }: ComposerProps) {
  const { fields, patch } = useFormDraft(['review', owner, repo, number], EMPTY);
  const { summary, event, rows, posting } = fields;
  // Holds the very row objects of the draft. An edit replaces its row with a new object, so after
  // posting, identity tells the rows that were sent from those changed in the meantime.
  const complete = rows.filter(isComplete);

  // Wraps the attempt in the `posting` flag. The steps inside leave early by returning, so the
  // flag is cleared after a refused or outdated attempt as well.
  async function post(): Promise<void> {
    // Only complete rows are checked: a bad line in a row without a body does not block the
    // review. With no complete rows the check passes, and the summary alone is sent.
    if (!complete.every(hasValidLine))
      return void toast.error('Each inline comment needs a positive whole-number line.');
    patch({ posting: true });
    await postUnlessOutdated();
    patch({ posting: false });
  }

  async function postUnlessOutdated(): Promise<void> {
    // Read anew just before sending, because the pull request held by the view may be older than
    // the latest push.
    const pull = await github.getPullRequest(owner, repo, number);
    if (!pull.success) return void toast.error(`Post review failed: ${pull.error}`);
    // The line numbers were chosen against the diff on screen. After a push they could point at
    // other code, so nothing is sent and the draft stays as it is.
    if (pull.data.head.sha !== commitId) {
      toast.warning('New commits were pushed. Review them first.');
      return onOutdated(pull.data);
    }
    const posted = await github.createPullRequestReview({
      owner,
      repo,
      number,
      event,
      commitId: commitId ?? undefined,
      body: summary.trim() || undefined,
      comments: complete.map(({ path, line, body }) => ({
        path: path.trim(),
        body: body.trim(),
        line: Number(line),
        side: 'RIGHT',
      })),
    });
    // A failure leaves summary and rows untouched, so the user can try again.
    if (!posted.success) return void toast.error(`Post review failed: ${posted.error}`);
    toast.success('Review posted.');
    // Only what was sent goes: incomplete rows stay, and so does whatever was typed meanwhile.
    patch((now) => ({
      summary: now.summary === summary ? '' : now.summary,
      rows: now.rows.filter((row) => !complete.includes(row)),
    }));
    onPosted();
  }

  return (
    <section className="stack" aria-label="New review">
      <div className="inline">
        <h4 className="label grow">New review</h4>
        <Select
          aria-label="Review event"
          options={EVENT_OPTIONS}
          value={event}
          onChange={(event) => patch({ event })}
        />
      </div>
      <TextArea
        aria-label="Review summary"
        placeholder="Overall review summary (optional)"
        value={summary}
        onChange={(summary) => patch({ summary })}
      />
      {rows.map((row) => (
        <CommentFields
          key={row.id}
          row={row}
          onChange={(change) => patch({ rows: rows.map((other) => (other === row ? { ...row, ...change } : other)) })}
          onRemove={() => patch({ rows: rows.filter((other) => other !== row) })}
        />
      ))}
      <div className="inline">
        <Button onClick={() => patch({ rows: [...rows, { id: nextDraftId(), path: '', line: '', body: '' }] })}>
          + Inline comment
        </Button>
        <Button
          variant="primary"
          className="push"
          busy={posting}
          disabled={waiting || (!summary.trim() && complete.length === 0)}
          onClick={post}
        >
          {posting ? 'Posting…' : 'Post review'}
        </Button>
      </div>
    </section>
  );
}

interface CommentFieldsProps {
  row: CommentRow;
  /**
   * Carries only the changed field; the parent merges it into the row.
   */
  onChange(change: Partial<CommentRow>): void;
  onRemove(): void;
}

function CommentFields({ row, onChange, onRemove }: CommentFieldsProps) {
  return (
    <div className={styles.commentFields}>
      <TextField
        mono
        aria-label="Path"
        placeholder="path/to/file.ts"
        value={row.path}
        onChange={(path) => onChange({ path })}
      />
      <TextField
        mono
        aria-label="Line"
        placeholder="line"
        inputMode="numeric"
        value={row.line}
        onChange={(line) => onChange({ line })}
      />
      <IconButton icon={X} iconSize="sm" label="Remove" onClick={onRemove} />
      <TextArea
        rows={2}
        aria-label="Inline comment"
        placeholder="Inline comment body"
        value={row.body}
        onChange={(body) => onChange({ body })}
      />
    </div>
  );
}
