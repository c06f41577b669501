// Where the selected task works, and the state of the repository there. Each view that asks has a copy of its own.

import { useCallback, useEffect, useRef, useState } from 'react';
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

export function useEnvironment(): Environment {
  const taskId = useChatStore((state) => state.activeConversationId);
  const revision = useUiStore((state) => state.workspaceContextRevision);
  const [state, setState] = useState<EnvironmentState>({ ...UNKNOWN, error: null });
  const currentRefresh = useRef<() => Promise<void>>(undefined);

  useEffect(() => {
    const update = (fields: Partial<EnvironmentState>) => setState((before) => ({ ...before, ...fields }));
    let latest = 0;
    async function refresh(): Promise<void> {
      const number = ++latest;
      update({ loading: true });
      const found = await readEnvironment(taskId ?? undefined);
      if (number === latest) update({ ...found, loading: false, statusReady: !found.error });
    }

    currentRefresh.current = refresh;
    update(UNKNOWN);
    void refresh();
    const off = window.api.review.onChanged(refresh);
    const offTurn = onTurnSettled(refresh);
    const timer = setInterval(refresh, POLL_MS);
    return () => {
      latest++;
      currentRefresh.current = undefined;
      clearInterval(timer);
      off();
      offTurn();
    };
  }, [taskId, revision]);

  const refresh = useCallback(async () => currentRefresh.current?.(), []);
  return { ...state, refresh };
}

async function readEnvironment(conversationId?: string): Promise<Partial<EnvironmentState>> {
  const [status, summary, folder] = await Promise.all([
    request(window.api.review.status({ conversationId })),
    request(window.api.review.summary({ conversationId })),
    request(window.api.files.getWorkdir(conversationId)),
  ]);
  const folderOnly = folder.success && { snapshot: { ...EMPTY, cwd: folder.data.path } };
  if (!status.success) return { ...folderOnly, error: status.error || 'Repository status unavailable' };
  if (!summary.success) return { ...folderOnly, error: 'Repository summary unavailable' };

  const { files, branch, ahead, behind, cwd } = status.data;
  const snapshot = { ...summary.data, branch, ahead, behind, cwd, hasChanges: files.length > 0 };
  return { snapshot, changedFileCount: files.length, error: null };
}
