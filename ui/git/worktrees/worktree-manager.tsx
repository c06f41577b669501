/*
 * Draws the dialog that creates, lists and removes worktrees. `useWorktrees` does the work and
 * holds its progress, while the component keeps just the two text fields. Both are trimmed on
 * submit, so a field of spaces counts as empty and comes back as an error in the banner. The first
 * row gets no remove button, because Git names the main worktree first. Retrying calls `list`
 * without an argument, which also clears the error on show.
 */
import { useState } from 'react';
import { Banner, Button, Card, Dialog, StateLine, showInvisible, TextField } from '#ui/kit';
import { useUiStore } from '#ui/state';
import { useWorktrees } from './use-worktrees';
import styles from './worktrees.module.css';

export function WorktreeManagerModal() {
  const { listed, loading, error, creating, removing, list, create, remove } = useWorktrees();
  const [branch, setBranch] = useState('');
  const [path, setPath] = useState('');
  // Disables the create, retry and remove buttons together. `removing` holds a path and not a
  // flag, so that only the row concerned shows progress.
  const busy = creating || removing !== null;
  // Empty while a list loads, so the heading reads "Existing (0)" until then. The create button
  // checks `listed` itself, which tells a list that has not loaded from one without entries.
  const worktrees = listed?.worktrees ?? [];

  // Handed to `create`, which calls it only once the worktree exists. After a failure the typed
  // branch and path stay for another try.
  function clearFields(): void {
    setBranch('');
    setPath('');
  }

  return (
    <Dialog
      title="Worktrees"
      closeLabel="Close"
      layer="worktrees"
      width={560}
      onClose={useUiStore.getState().closeWorktreeModal}
    >
      <section className="stack">
        <h2 className="label">New worktree</h2>
        <TextField
          autoFocus
          aria-label="Worktree branch"
          placeholder="branch name (e.g. feature-x)"
          value={branch}
          onChange={setBranch}
        />
        <TextField
          aria-label="Worktree path"
          placeholder="path (relative resolves next to repo, or absolute)"
          value={path}
          onChange={setPath}
        />
        <Button
          variant="primary"
          className={styles.create}
          busy={creating}
          disabled={busy || !listed}
          onClick={() => create(branch.trim(), path.trim(), clearFields)}
        >
          {creating ? 'Creating…' : 'Create worktree'}
        </Button>
        {error && (
          <Banner
            tone="error"
            actions={
              <Button size="sm" variant="secondary" disabled={busy} onClick={() => list()}>
                Retry worktree list
              </Button>
            }
          >
            {error}
          </Banner>
        )}
      </section>

      <section className="stack">
        <h2 className="label">Existing ({worktrees.length})</h2>
        {loading && <StateLine state="loading">Loading…</StateLine>}
        {!loading && worktrees.length === 0 && <StateLine>None.</StateLine>}
        <ul className={`stack ${styles.list}`}>
          {worktrees.map(({ path, branch, head }, index) => (
            <Card key={path} as="li" density="compact" className="inline">
              <div className="grow">
                <p className="mono truncate" title={path}>
                  {path}
                </p>
                <p className="caption break">
                  {branch ? `branch: ${showInvisible(branch)}` : '(detached)'}
                  {head && ` · ${head.slice(0, 8)}`}
                </p>
              </div>
              {index > 0 && (
                <Button
                  size="sm"
                  variant="danger"
                  busy={removing === path}
                  disabled={busy}
                  onClick={() => remove(path)}
                >
                  {removing === path ? 'Removing…' : 'Remove'}
                </Button>
              )}
            </Card>
          ))}
        </ul>
      </section>
    </Dialog>
  );
}
