/*
 * Lists the pull requests of a chosen GitHub repository and opens at most one of them in place.
 * The panel takes the connection and the repositories from the GitHub store and keeps the chosen
 * repository and filter itself. The list is mounted anew for each repository and asks again
 * whenever the filter, the login or the retry count changes. A change made in the open detail
 * comes back as a fresh record that takes the old one's place, without another request.
 */
import { useEffect, useState } from 'react';
import type { GitHubPullRequest, GitHubRepository, IpcResult } from '#bridge';
import { Badge, ListRow, Segmented, Select, StateLine, showInvisible } from '#ui/kit';
import { useSelectedTask } from '../environment/task-location';
import { github } from '../github/github';
import { useRepoLink } from '../github/repo-link';
import { useGitHubStore } from '../github/store';
import { PullRequestDetail } from './pull-request-detail';
import styles from './pull-requests.module.css';

const FILTERS = ['open', 'drafts', 'mine', 'all'] as const;
type Filter = (typeof FILTERS)[number];

const FILTER_OPTIONS = FILTERS.map((value) => ({ value, label: value }));
/**
 * "drafts" and "mine" are picked out of the answer to this one request, so they can list fewer
 * than 50.
 */
const LISTED = 50;

/** Whoever mounts it has called `refreshStatus`. */
export function PullRequestsPanel() {
  const { status, loadingStatus, repos, loadingRepos, reposError, refreshRepos } = useGitHubStore();
  const connected = status?.connected ?? false;
  // While this is undefined no repository is preselected. Null does not wait: it leads to the
  // first repository.
  const linked = useRepoLink(useSelectedTask()?.projectId);
  const [selected, setSelected] = useState<GitHubRepository>();
  const [filter, setFilter] = useState<Filter>('open');
  const named = (name?: string) => repos.find(({ fullName }) => fullName === name);

  useEffect(() => void refreshRepos(), [connected, refreshRepos]);
  // Setting state while rendering makes React start this render over. `!selected` stops that after
  // one round, and the length check keeps an empty list from setting undefined again and again. A
  // linked repository that is not in `repos` gives way to the first one.
  if (!selected && linked !== undefined && repos.length > 0) setSelected(named(linked?.fullName) ?? repos[0]);

  // Only the first load hides the panel. Once there is a status, a later reload leaves the list
  // standing.
  if (!status && loadingStatus) return <StateLine state="loading">Loading…</StateLine>;
  if (!connected) return <StateLine fill>Connect GitHub from Settings to browse pull requests.</StateLine>;
  return (
    <div className={styles.panel}>
      <header className={styles.header}>
        <h2 className="label">Pull requests</h2>
        <Select
          aria-label="Pull request repository"
          className={styles.repository}
          options={repos.map(({ fullName }) => ({ value: fullName, label: fullName }))}
          value={selected?.fullName ?? ''}
          onChange={(name) => setSelected(named(name))}
        />
        <Segmented<Filter>
          label="Pull request filter"
          className={styles.filters}
          tight
          options={FILTER_OPTIONS}
          value={filter}
          onChange={setFilter}
        />
      </header>
      <div className={styles.list}>
        {reposError && (
          <StateLine state="error" onRetry={refreshRepos}>
            {reposError}
          </StateLine>
        )}
        {selected ? (
          <PullRequests key={selected.fullName} repository={selected} filter={filter} />
        ) : (
          !reposError && <ListState loading={loadingRepos || linked === undefined} />
        )}
      </div>
    </div>
  );
}

function ListState({ loading }: { loading: boolean }) {
  return loading ? <StateLine state="loading">Loading…</StateLine> : <StateLine>No PRs match this filter.</StateLine>;
}

function PullRequests({ repository: { owner, name }, filter }: { repository: GitHubRepository; filter: Filter }) {
  const login = useGitHubStore(({ status }) => status?.login);
  const [answer, setAnswer] = useState<IpcResult<GitHubPullRequest[]>>();
  const [loading, setLoading] = useState(true);
  const [attempt, setAttempt] = useState(0);
  const [openNumber, setOpenNumber] = useState<number>();
  const pulls = answer?.success ? answer.data : [];

  useEffect(() => {
    // Each run has its own flag. After a quick change from "all" to "open", the late answer for
    // "all" finds its flag false and is dropped.
    let current = true;
    setLoading(true);
    // "mine" lets everything through while the login is unknown. "open" and "all" need no test
    // here, as the request has already chosen by state.
    const matches = ({ draft, user }: GitHubPullRequest) =>
      filter === 'drafts' ? draft : filter !== 'mine' || !login || user.login === login;
    void github
      .pullRequests(owner, name, { state: filter === 'all' ? 'all' : 'open', per_page: LISTED })
      .then((all) => {
        if (!current) return;
        // A failure is stored as it came, so that its error can be shown. Until this point the
        // previous answer stays, and its rows remain below the loading line.
        setAnswer(all.success ? { ...all, data: all.data.filter(matches) } : all);
        setLoading(false);
      });
    return () => {
      current = false;
    };
  }, [owner, name, filter, login, attempt]);

  // Keeps the order and does not filter again: a pull request closed from its detail stays under
  // "open" until the next request.
  function replace(fresh: GitHubPullRequest): void {
    const swap = (pull: GitHubPullRequest) => (pull.number === fresh.number ? fresh : pull);
    setAnswer((shown) => (shown?.success ? { ...shown, data: shown.data.map(swap) } : shown));
  }

  // During a retry the failed answer is still held, so `loading` is checked first to show the
  // loading line instead of the old error.
  if (!loading && answer?.success === false) {
    return (
      <StateLine state="error" onRetry={() => setAttempt(attempt + 1)}>
        {answer.error}
      </StateLine>
    );
  }
  return (
    <>
      {(loading || pulls.length === 0) && <ListState loading={loading} />}
      {pulls.map((pull) => {
        const open = pull.number === openNumber;
        return (
          <article key={pull.number} className={styles.pull}>
            <ListRow
              label={showInvisible(pull.title)}
              leading={<Marks pull={pull} />}
              trailing={<span className={styles.author}>{pull.user.login}</span>}
              selected={open}
              aria-expanded={open}
              onClick={() => setOpenNumber(open ? undefined : pull.number)}
            />
            {open && <PullRequestDetail owner={owner} repo={name} pull={pull} onChanged={replace} />}
          </article>
        );
      })}
    </>
  );
}

/**
 * GitHub reports a merged pull request as closed too, so the closed badge is kept for those that
 * were not merged.
 */
function Marks({ pull: { number, draft, merged, state } }: { pull: GitHubPullRequest }) {
  return (
    <>
      <code className="toned" data-tone="muted">
        #{number}
      </code>
      {draft && <Badge>draft</Badge>}
      {merged && <Badge tone="secret">merged</Badge>}
      {!merged && state === 'closed' && <Badge tone="error">closed</Badge>}
    </>
  );
}
