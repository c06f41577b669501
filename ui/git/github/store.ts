import { create } from 'zustand';
import type { GitHubConnectionStatus, GitHubRepository } from '#bridge';
import { toast, useUiStore } from '#ui/state';
import { github } from './github';

/** What several views know of GitHub. It never refreshes by itself. */
interface GitHubStore {
  /** Null before the first answer, and after one that failed. */
  status: GitHubConnectionStatus | null;
  loadingStatus: boolean;
  /** Most recently updated first. */
  repos: GitHubRepository[];
  loadingRepos: boolean;
  /** Why `repos` is empty. */
  reposError: string | null;
  refreshStatus(): Promise<void>;
  refreshRepos(): Promise<void>;
  clearRepos(): void;
}

export const useGitHubStore = create<GitHubStore>((set, get) => {
  let tokenRejectedSubscribed = false;

  /** The subscription lasts as long as the window. */
  function subscribeTokenRejectedOnce(): void {
    if (tokenRejectedSubscribed) return;
    tokenRejectedSubscribed = true;
    window.api.github.onTokenRejected(() => {
      const { status } = get();
      if (status) set({ status: { ...status, connected: false, reason: 'Token rejected — reconnect from Settings' } });
      toast.error('GitHub rejected the token. Open Settings → GitHub to reconnect.');
      // Turning the open dialog to another page would drop what is being typed there.
      const { settingsOpen, openSettings } = useUiStore.getState();
      if (!settingsOpen) openSettings('github');
    });
  }

  return {
    status: null,
    loadingStatus: false,
    repos: [],
    loadingRepos: false,
    reposError: null,

    async refreshStatus() {
      subscribeTokenRejectedOnce();
      set({ loadingStatus: true });
      const answer = await github.status();
      set({ status: answer.success ? answer.data : null, loadingStatus: false });
    },

    async refreshRepos() {
      if (!get().status?.connected) return set({ repos: [], reposError: 'Not connected to GitHub' });
      set({ loadingRepos: true, reposError: null });
      const answer = await github.repositories({ perPage: 100 });
      if (answer.success) set({ repos: answer.data, loadingRepos: false });
      else set({ repos: [], reposError: answer.error, loadingRepos: false });
    },

    clearRepos: () => set({ repos: [], reposError: null }),
  };
});
