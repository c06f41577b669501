// Where the selected task works, and the state of the repository there. One reading costs up to five git processes, so
// all views share it, and nothing is read while none of them is shown.

import { useEffect } from 'react';
import { create } from 'zustand';
import { onTurnSettled, useChatStore } from './chat';
import { useUiStore } from './layout';
import { request } from './request';

export interface EnvironmentSnapshot {
  /** "HEAD" when no branch is checked out, null without a status. */
  branch: string | null;
  additions: number;
  deletions: number;
  hasChanges: boolean;
  ahead: number;
  behind: number;
  /** Empty until a folder has been reported. */
  cwd: string;
}

interface EnvironmentState {
  snapshot: EnvironmentSnapshot;
  changedFileCount: number;
  loading: boolean;
  /** Of the last refresh that failed, until one succeeds. */
  error: string | null;
  /** This folder has a status and no error. Unlike `!loading`, it stays true during a refresh. */
  statusReady: boolean;
}

export interface Environment extends EnvironmentState {
  refresh(): Promise<void>;
}

const POLL_MS = 15_000;

const EMPTY: EnvironmentSnapshot = {
  branch: null,
  additions: 0,
  deletions: 0,
  hasChanges: false,
  ahead: 0,
  behind: 0,
  cwd: '',
};

const UNKNOWN = { snapshot: EMPTY, changedFileCount: 0, loading: true, statusReady: false };

const useEnvironmentState = create<EnvironmentState>(() => ({ ...UNKNOWN, error: null }));
let views = 0;
let stopFollowing: (() => void) | undefined;
let latest = 0;

export function useEnvironment(): Environment {
  useEffect(() => {
    if (views++ === 0) stopFollowing = follow();
    else if (!useEnvironmentState.getState().loading) void refresh();
    return () => {
      if (--views === 0) stopFollowing?.();
    };
  }, []);
  return { ...useEnvironmentState(), refresh };
}

function follow(): () => void {
  const refreshInSight = () => document.hidden || void refresh();
  const timer = setInterval(refreshInSight, POLL_MS);
  document.addEventListener('visibilitychange', refreshInSight);
  const disposers = [
    window.api.review.onChanged(refreshInSight),
    // What other tasks change in this folder is left to the timer: many of their turns can end together.
    onTurnSettled(({ conversationId }) => {
      if (conversationId === useChatStore.getState().activeConversationId) refreshInSight();
    }),
    // At once, so that no view draws the new task with the folder of the old one.
    useChatStore.subscribe((now, before) => now.activeConversationId !== before.activeConversationId && restart()),
    useUiStore.subscribe(
      (now, before) => now.workspaceContextRevision !== before.workspaceContextRevision && restart(),
    ),
  ];
  restart();
  return () => {
    clearInterval(timer);
    document.removeEventListener('visibilitychange', refreshInSight);
    for (const dispose of disposers) dispose();
    latest++;
    useEnvironmentState.setState(UNKNOWN);
  };
}

function restart(): void {
  useEnvironmentState.setState(UNKNOWN);
  void refresh();
}

async function refresh(): Promise<void> {
  if (views === 0) return;
  const number = ++latest;
  useEnvironmentState.setState({ loading: true });
  const found = await readEnvironment(useChatStore.getState().activeConversationId ?? undefined);
  if (number === latest) useEnvironmentState.setState({ ...found, loading: false, statusReady: !found.error });
}

async function readEnvironment(conversationId?: string): Promise<Partial<EnvironmentState>> {
  const [status, folder] = await Promise.all([
    request(window.api.review.status({ conversationId })),
    request(window.api.files.getWorkdir(conversationId)),
  ]);
  const folderOnly = folder.success && { snapshot: { ...EMPTY, cwd: folder.data.path } };
  if (!status.success) return { ...folderOnly, error: status.error || 'Repository status unavailable' };

  const { files, branch, ahead, behind, cwd } = status.data;
  const snapshot = { ...EMPTY, branch, ahead, behind, cwd, hasChanges: files.length > 0 };
  // Counting lines takes two more processes, and git counts none in files that it does not know.
  if (files.some(({ indexStatus }) => indexStatus !== '?')) {
    const summary = await request(window.api.review.summary({ conversationId }));
    if (!summary.success) return { ...folderOnly, error: 'Repository summary unavailable' };
    Object.assign(snapshot, summary.data);
  }
  return { snapshot, changedFileCount: files.length, error: null };
}
