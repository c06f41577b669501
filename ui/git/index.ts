import { onDemand } from '#ui/kit';

export { TaskContext } from './environment/task-context';
export { github } from './github/github';
export { useGitHubStore } from './github/store';
export { type SourceItem, useSources } from './sources/use-sources';

// The frame imports this folder at start-up, so the larger views load when they are first shown.
export const EnvironmentPanel = onDemand(async () => (await import('./panel/environment-panel')).EnvironmentPanel);
export const WorktreeManagerModal = onDemand(
  async () => (await import('./worktrees/worktree-manager')).WorktreeManagerModal,
);
export const ReviewPanel = onDemand(async () => (await import('./review/review-panel')).ReviewPanel);
export const PullRequestsPanel = onDemand(
  async () => (await import('./pull-requests/pull-requests-panel')).PullRequestsPanel,
);
