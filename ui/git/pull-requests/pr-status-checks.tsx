/*
 * Shows the overall state and the single checks of a pull request, and asks for them again at a
 * fixed interval while it is mounted. Each successful answer also names the commit the checks
 * belong to, which goes to the parent through `onHead`; this is how the surrounding view can
 * notice a push.
 */
import { ArrowUpRight } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { IpcResult, PullRequestCheckStatus, PullRequestRef } from '#bridge';
import { Badge, IconButton, StateLine, type Tone } from '#ui/kit';
import { github } from '../github/github';
import styles from './pull-requests.module.css';

/**
 * Fifteen seconds between the starts of two requests.
 */
const POLL_MS = 15_000;

/** Every other state is muted. */
const STATE_TONES: Record<string, Tone> = {
  success: 'success',
  pending: 'warning',
  action_required: 'warning',
  failure: 'error',
  error: 'error',
  timed_out: 'error',
};

interface ChecksProps extends PullRequestRef {
  /** Hears with every answer which commit the checks belong to. */
  onHead(sha: string): void;
}

export function PRStatusChecks({ owner, repo, number, onHead }: ChecksProps) {
  const [answer, setAnswer] = useState<IpcResult<PullRequestCheckStatus>>();
  const [refreshing, setRefreshing] = useState(false);
  // Lets the timer call the latest `onHead` without listing it as a dependency. As a dependency, a
  // callback made anew in each render would restart the polling and send a request each time.
  const reportHead = useEffectEvent(onHead);

  useEffect(() => {
    let current = true;
    async function refresh(): Promise<void> {
      setRefreshing(true);
      const answer = await github.getPullRequestStatus(owner, repo, number);
      // The view has closed or turned to another pull request while waiting, so neither state nor
      // head may be reported.
      if (!current) return;
      setAnswer(answer);
      setRefreshing(false);
      if (answer.success) reportHead(answer.data.sha);
    }
    // The interval first fires after a full period, hence this direct call.
    void refresh();
    const timer = setInterval(refresh, POLL_MS);
    return () => {
      current = false;
      clearInterval(timer);
    };
  }, [owner, repo, number]);

  // Only the time before the first answer counts as loading. Later requests keep the last answer
  // on screen, with a small note beside the overall state.
  if (!answer) return <StateLine state="loading">Loading checks…</StateLine>;
  if (!answer.success) return <StateLine state="error">{answer.error}</StateLine>;
  const { overall, checks } = answer.data;
  if (checks.length === 0) return <p className="hint">No status checks yet.</p>;
  return (
    <section aria-label="Status checks">
      <div className={styles.row}>
        <h4 className={styles.heading}>Overall</h4>
        <StateBadge state={overall} />
        {refreshing && <span className="caption">refreshing…</span>}
      </div>
      {checks.map(({ context, description, state, targetUrl }, index) => (
        <div key={index} className={styles.row}>
          <span className="truncate" title={description || context}>
            {context}
          </span>
          <StateBadge state={state} />
          {targetUrl && (
            <IconButton
              size="sm"
              icon={ArrowUpRight}
              label="Open check details"
              className="push"
              onClick={() => github.openInBrowser(targetUrl)}
            />
          )}
        </div>
      ))}
    </section>
  );
}

function StateBadge({ state }: { state: string }) {
  return <Badge tone={STATE_TONES[state]}>{state.toUpperCase()}</Badge>;
}
