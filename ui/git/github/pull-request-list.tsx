/*
 * Lists the pull requests of one repository in a popover, with a state filter and buttons to open
 * or copy each address. Opening it or choosing another filter asks GitHub for up to 30 entries.
 * While it waits, and after a failure, the rows of the last good answer stay in place.
 */
import { useEffect, useState } from 'react';
import type { GitHubPullRequest, RepoLink } from '#bridge';
import { Badge, Button, MenuSectionLabel, PopoverMenu, Segmented, StateLine, showInvisible, type Tone } from '#ui/kit';
import { request, toast } from '#ui/state';
import type { PopoverProps } from '../environment/branch-picker';
import { github } from './github';
import styles from './github.module.css';

/**
 * The values go to GitHub unchanged as the state of the query; "as const" lets the state type
 * below be derived from them.
 */
const FILTERS = [
  { value: 'open', label: 'Open' },
  { value: 'closed', label: 'Closed' },
  { value: 'all', label: 'All' },
] as const;

/** It keeps its list between openings, so each repository needs one of its own. */
export function PullRequestListPopover({ link, ...popover }: PopoverProps & { link: RepoLink }) {
  const { owner, name } = link;
  const [state, setState] = useState<(typeof FILTERS)[number]['value']>('open');
  const [pulls, setPulls] = useState<GitHubPullRequest[]>([]);
  // True from the start, so the first opening does not show "No PRs" before the effect has sent
  // its request.
  const [loading, setLoading] = useState(true);

  useEffect(() => {
    // A closed popover asks nothing. As "open" is a dependency, each opening fetches the list
    // again.
    if (!popover.open) return;
    let current = true;
    setLoading(true);
    void github.pullRequests(owner, name, { state, per_page: 30 }).then((answer) => {
      // This check comes first, because an outdated answer must not end the loading state of the
      // request that replaced it. After closing, it also keeps a late failure from raising a
      // toast.
      if (!current) return;
      setLoading(false);
      if (answer.success) setPulls(answer.data);
      else toast.error(`List PRs failed: ${answer.error}`);
    });
    return () => {
      current = false;
    };
  }, [popover.open, owner, name, state]);

  return (
    <PopoverMenu {...popover} role="dialog" ariaLabel="Pull requests" width={420}>
      <Segmented
        label="State"
        className={styles.filters}
        options={FILTERS}
        value={state}
        onChange={(chosen) => setState(chosen)}
      />
      <MenuSectionLabel>
        <p className="truncate">{link.fullName}</p>
      </MenuSectionLabel>
      <div className={styles.pulls}>
        {loading && <StateLine state="loading">Loading…</StateLine>}
        {!loading && pulls.length === 0 && <StateLine>No PRs</StateLine>}
        <ul className={styles.rows}>
          {pulls.map((pull) => (
            <Entry key={pull.number} pull={pull} />
          ))}
        </ul>
      </div>
    </PopoverMenu>
  );
}

function Entry({ pull }: { pull: GitHubPullRequest }) {
  const [word, tone] = stateOf(pull);
  const origin = showInvisible(`${pull.head.ref} → ${pull.base.ref} · @${pull.user.login}`);

  async function copy(): Promise<void> {
    // The toast waits for the answer, so a refused clipboard is not reported as copied.
    const answer = await request(window.api.clipboard.writeText(pull.htmlUrl));
    if (answer.success) toast.success('PR URL copied');
    else toast.error('Copy failed');
  }

  return (
    <li className="inline" data-gap="2">
      <div className="stack grow" data-gap="2">
        <div className="inline" data-gap="6">
          <Badge tone={tone}>{word}</Badge>
          <span className="truncate" title={pull.title}>
            #{pull.number} {pull.title}
          </span>
        </div>
        <p className="caption truncate" title={origin}>
          {origin}
        </p>
      </div>
      <Button size="sm" onClick={() => github.openInBrowser(pull.htmlUrl)}>
        Open
      </Button>
      <Button size="sm" onClick={copy}>
        Copy
      </Button>
    </li>
  );
}

/**
 * The order matters, since GitHub gives a merged pull request the state "closed" as well: testing
 * that first would hide the merge. A closed draft is shown as "closed"; "draft" is left for those
 * still open.
 */
function stateOf({ merged, state, draft }: GitHubPullRequest): [word: string, Tone] {
  if (merged) return ['merged', 'secret'];
  if (state === 'closed') return ['closed', 'error'];
  return draft ? ['draft', 'muted'] : ['open', 'success'];
}
