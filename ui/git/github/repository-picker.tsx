/*
 * Lets the user pick a GitHub repository for the project of a task, by cloning it or by taking a
 * clone that exists. Opening the dialog refreshes the connection status and then, if connected,
 * the repository list, both held in a shared store. Search and owner narrow the loaded list
 * without a new request. A row hands its repository and the task to the clone functions and closes
 * the dialog when they report success.
 */
import { Search } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { GitHubRepository } from '#bridge';
import { Badge, Button, Dialog, Select, StateLine, TextField } from '#ui/kit';
import { cloneAndLink, linkExistingClone, type TaskInProject, useBusyRepository } from './clone';
import styles from './github.module.css';
import { useGitHubStore } from './store';

interface RepositoryPickerProps {
  open: boolean;
  /**
   * Called after a successful link as well as when the user closes the dialog.
   */
  onClose(): void;
  /** Its project gets the repository. */
  task: TaskInProject;
}

export function RepositoryPickerDialog({ open, onClose, task }: RepositoryPickerProps) {
  const { status, loadingStatus, repos, loadingRepos, reposError, refreshStatus, refreshRepos } = useGitHubStore();
  // Search text and owner survive closing as long as the component stays mounted, because a closed
  // picker renders null but keeps its state.
  const [search, setSearch] = useState('');
  const [owner, setOwner] = useState('');

  useEffect(() => {
    if (!open) return;
    void refreshStatus().then(() => {
      // Read from the store, because the status in this closure dates from before the refresh.
      // Without a connection the list is not requested.
      if (useGitHubStore.getState().status?.connected) void refreshRepos();
    });
  }, [open, refreshStatus, refreshRepos]);
  // Stands below the hooks, since React needs the same hooks in the same order at each render.
  if (!open) return null;

  // The set leaves one entry for an owner with several repositories.
  const owners = [...new Set(repos.map((repo) => repo.owner))].sort();
  // A missing description gives undefined and counts as no match. An empty search is part of any
  // full name, so it hides nothing.
  const holdsSearch = (text: string | null) => text?.toLowerCase().includes(search.trim().toLowerCase());
  // An owner that is not in the list filters nothing. That covers the empty value of "All owners",
  // and also a chosen owner who is gone after a refresh and would otherwise leave the list empty.
  const shown = repos
    .filter((repo) => !owners.includes(owner) || repo.owner === owner)
    .filter(({ fullName, description }) => holdsSearch(fullName) || holdsSearch(description));
  // The two refreshes run one after the other; joined here, they keep the button busy and hold
  // back the "No matches." line.
  const loading = loadingStatus || loadingRepos;

  return (
    <Dialog
      title="Choose a GitHub repository"
      closeLabel="Close"
      width={640}
      className={styles.picker}
      onClose={onClose}
    >
      {!status && loadingStatus && <StateLine state="loading">Loading…</StateLine>}
      {(status ? !status.connected : !loadingStatus) && (
        <StateLine fill>
          <p className="label">GitHub is not connected.</p>
          Open Settings → GitHub to connect via OAuth or use the local `gh` CLI.
          {status?.reason && ` (${status.reason})`}
        </StateLine>
      )}
      {status?.connected && (
        <>
          <div className="inline">
            <TextField
              autoFocus
              icon={Search}
              aria-label="Search repositories"
              placeholder="Search repos by name or description"
              className="grow"
              value={search}
              onChange={setSearch}
            />
            <Select
              aria-label="Owner"
              width={150}
              options={[{ value: '', label: 'All owners' }, ...owners.map((value) => ({ value, label: value }))]}
              value={owner}
              onChange={setOwner}
            />
            <Button variant="secondary" busy={loading} onClick={refreshRepos}>
              {loading ? 'Loading…' : 'Refresh'}
            </Button>
          </div>
          {reposError && <StateLine state="error">{reposError}</StateLine>}
          {!reposError && !loading && shown.length === 0 && (
            <StateLine>{repos.length === 0 ? 'No repositories visible to this token.' : 'No matches.'}</StateLine>
          )}
          <ul className={`${styles.rows} ${styles.repositories}`}>
            {shown.map((repo) => (
              <RepoRow key={repo.id} repo={repo} task={task} onLinked={onClose} />
            ))}
          </ul>
        </>
      )}
    </Dialog>
  );
}

/**
 * Offers "Open" only for a repository with a known local folder, while cloning is offered for
 * each. The picker stays open unless the chosen action answers that it went through.
 */
function RepoRow({ repo, task, onLinked }: { repo: GitHubRepository; task: TaskInProject; onLinked(): void }) {
  const { fullName, description, defaultBranch, localPath } = repo;
  // Compared by full name, so the row is busy in the picker of another task too, while other rows
  // stay usable.
  const busy = useBusyRepository() === fullName;
  const cloneLabel = localPath ? 'Clone again' : 'Clone';
  return (
    <li className="inline">
      <div className="stack grow" data-gap="2">
        <div className="inline" data-gap="6">
          <span className="mono truncate" title={fullName}>
            {fullName}
          </span>
          <Badge tone={repo.private ? 'warning' : 'muted'}>{repo.private ? 'private' : 'public'}</Badge>
          {localPath && <Badge tone="success">cloned</Badge>}
        </div>
        <div className="inline caption">
          <span className="truncate" title={description ?? undefined}>
            {description || '—'}
          </span>
          <span className={`truncate ${styles.defaultBranch}`}>default: {defaultBranch}</span>
        </div>
      </div>
      {localPath && (
        <Button
          size="sm"
          variant="secondary"
          disabled={busy}
          onClick={async () => (await linkExistingClone(repo, localPath, task)) && onLinked()}
        >
          Open
        </Button>
      )}
      <Button
        size="sm"
        variant="secondary"
        busy={busy}
        onClick={async () => (await cloneAndLink(repo, task)) && onLinked()}
      >
        {busy ? 'Working…' : cloneLabel}
      </Button>
    </li>
  );
}
