/*
 * Puts together the detail view of one pull request: checks, diff, existing review comments and
 * the form for a new review. The polling checks report the head commit; if it differs from the one
 * shown, the pull request is fetched again and given to the parent, whose new `pull` prop then
 * makes the diff reload. The same path is taken when the form finds its commit outdated. Posting a
 * review reloads the comments, and a separate action puts the pull request, with or without a
 * file's patch, into the chat input.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { GitHubPullRequest, PullRequestFile, RepoRef, ReviewComment } from '#bridge';
import { Button, StateLine, showInvisible } from '#ui/kit';
import { toast, useChatStore, useUiStore } from '#ui/state';
import { github } from '../github/github';
import { fencedDiff } from '../review/diffs';
import { InlineCommentComposer } from './inline-comment-composer';
import { PRDiffView, usePullRequestDiff } from './pr-diff-view';
import { PRStatusChecks } from './pr-status-checks';
import styles from './pull-requests.module.css';

interface DetailProps extends RepoRef {
  pull: GitHubPullRequest;
  /** Receives the pull request anew when it has gained commits. */
  onChanged(pull: GitHubPullRequest): void;
}

/** Made anew for each pull request. */
export function PullRequestDetail({ owner, repo, pull, onChanged }: DetailProps) {
  const { number } = pull;
  const diff = usePullRequestDiff(owner, repo, pull);
  const { comments, error, load } = useReviewComments(owner, repo, number);
  // Serves both the button, which passes no file, and the file rows, which pass theirs.
  const chat = (file?: PullRequestFile) => chatAboutPr({ owner, repo }, pull, file);

  // Called with every successful poll, so it returns early unless the head has really changed. A
  // failed fetch is passed over in silence, because the next poll reports the head again.
  async function followHead(sha: string): Promise<void> {
    if (!sha || sha === pull.head.sha) return;
    const fresh = await github.getPullRequest(owner, repo, number);
    if (fresh.success) onChanged(fresh.data);
  }

  return (
    <div className={styles.detail}>
      <div className="inline wrap" data-gap="4">
        <h3 className="label grow">Detail</h3>
        <Button size="sm" variant="secondary" onClick={() => chat()}>
          Chat about this PR
        </Button>
        <Button size="sm" onClick={() => github.openInBrowser(pull.htmlUrl)}>
          Browse on GitHub ↗
        </Button>
      </div>
      <PRStatusChecks owner={owner} repo={repo} number={number} onHead={followHead} />
      <PRDiffView diff={diff} onSendHunk={chat} />
      {error && <StateLine state="error">{error}</StateLine>}
      {comments.length > 0 && <ReviewComments comments={comments} />}
      <InlineCommentComposer
        owner={owner}
        repo={repo}
        number={number}
        commitId={pull.head.sha}
        waiting={!diff}
        onOutdated={onChanged}
        onPosted={() => load('Review posted, but comments could not be refreshed.')}
      />
    </div>
  );
}

/**
 * Loads the comments on mount and again on request. The caller supplies the failure text, since a
 * failed reload after posting must not read as if the review itself had failed.
 */
function useReviewComments(owner: string, repo: string, number: number) {
  const [comments, setComments] = useState<ReviewComment[]>([]);
  const [error, setError] = useState<string>();
  // Number of the newest request. If a review is posted while request 1 is still out, request 2
  // starts; should answer 1 come in last, its ticket no longer matches and it is dropped.
  const latest = useRef(0);
  const load = useCallback(
    async (failure: string) => {
      const ticket = ++latest.current;
      const answer = await github.listPullRequestReviewComments(owner, repo, number);
      if (ticket !== latest.current) return;
      // A failure leaves the comments already loaded on screen and only adds the error line.
      if (answer.success) setComments(answer.data);
      setError(answer.success ? undefined : failure);
    },
    [owner, repo, number],
  );
  useEffect(() => void load('Could not load review comments.'), [load]);
  return { comments, error, load };
}

function ReviewComments({ comments }: { comments: ReviewComment[] }) {
  return (
    <section className="stack">
      <h4 className={styles.heading}>Review comments ({comments.length})</h4>
      {comments.map(({ id, path, line, user, inReplyToId, body }) => (
        <div key={id} className={styles.comment}>
          <p className="caption break">
            {showInvisible(path)}
            {line !== null && `:${line}`} · {user.login}
            {inReplyToId !== null && ' · reply'}
          </p>
          <p className="break">{body}</p>
        </div>
      ))}
    </section>
  );
}

/**
 * Binds the pull request to the active task, then writes the context into the input without
 * sending it. A refused binding ends the whole action, so no text is added for a pull request the
 * task is not bound to.
 */
async function chatAboutPr({ owner, repo }: RepoRef, pull: GitHubPullRequest, file?: PullRequestFile): Promise<void> {
  // A function and not a value, because the active task is read again after the wait.
  const activeTask = () => useChatStore.getState().activeConversationId;
  const taskId = activeTask();
  if (!taskId) return void toast.error('Open a chat before sending PR context.');
  const bound = await github.bindPullRequest(taskId, owner, repo, pull.number);
  if (!bound.success) return void toast.error(`Could not bind PR: ${bound.error}`);
  // The user may have switched tasks during the request. Without this check the text would land in
  // the input of a task that was not bound.
  if (activeTask() !== taskId) {
    return void toast.error('The task changed. Return to the review task before adding context.');
  }

  // Stays empty without a file or a patch, so the draft then holds just the one sentence naming
  // repository, number and head.
  const hunk = file?.patch ? `\n\nSelected hunk from \`${file.filename}\`:\n${fencedDiff(file.patch)}` : '';
  const { seedComposeDraft, closeSettings } = useUiStore.getState();
  seedComposeDraft(`Review ${owner}/${repo}#${pull.number} at head ${pull.head.sha ?? pull.head.ref}.${hunk}`);
  closeSettings();
  toast.success('Added PR context to this task’s input');
}
