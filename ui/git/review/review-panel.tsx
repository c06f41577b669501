/*
 * Switches between the local changes and the pull requests. The choice is stored in the current
 * workspace, and what is drawn follows from the store.
 */
import { useEffect } from 'react';
import { Segmented, Toolbar } from '#ui/kit';
import { currentWorkspace, useUiStore } from '#ui/state';
import { useGitHubStore } from '../github/store';
import { PullRequestsPanel } from '../pull-requests/pull-requests-panel';
import { LocalReviewPanel } from './local-review-panel';

const SOURCES = [
  { value: 'local', label: 'Local changes' },
  { value: 'pr', label: 'Pull requests' },
] as const;

export function ReviewPanel({ taskId }: { taskId: string | null }) {
  const mode = useUiStore((ui) => currentWorkspace(ui).reviewMode ?? 'local');

  // The pull requests panel does not ask for the status itself, so it is fetched here each time
  // the mode becomes "pr".
  useEffect(() => {
    if (mode === 'pr') void useGitHubStore.getState().refreshStatus();
  }, [mode]);

  function choose(reviewMode: typeof mode): void {
    const ui = useUiStore.getState();
    // The spread keeps the other fields of the workspace.
    ui.updateWorkspace({ ...currentWorkspace(ui), reviewMode });
  }

  return (
    <>
      <Toolbar>
        <Segmented label="Review source" options={SOURCES} value={mode} onChange={choose} />
      </Toolbar>
      {mode === 'pr' ? <PullRequestsPanel /> : <LocalReviewPanel taskId={taskId} />}
    </>
  );
}
