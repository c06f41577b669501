// The local changes of one task: their list, the diff of one file, and what can be done to a file.
// Nothing here follows the disk, so a discard checks that it destroys exactly what the user was shown.

import { createStore } from 'zustand';
import type { IpcResult, ReviewDiff, ReviewStatus } from '#bridge';
import { EMPTY_WORKSPACE, request, toast, useUiStore, type WorkspaceState, workspaceKey } from '#ui/state';
import { fencedDiff } from './diffs';

export type Selection = NonNullable<WorkspaceState['reviewSelection']>;
type Action = keyof typeof DONE;

interface LocalReviewState {
  /** Stays during a reload, so that the list keeps its place. */
  status: ReviewStatus | null;
  error: string | null;
  loading: boolean;
  selection: Selection | null;
  /** Null until the selected file's diff has arrived. */
  diff: IpcResult<ReviewDiff> | null;
  /** The user is being asked whether to discard the diff that is shown. */
  asking: boolean;
}

export type LocalReview = ReturnType<typeof createLocalReview>;

const DONE = { stage: 'Staged', unstage: 'Unstaged', discard: 'Discarded' };

export function createLocalReview(taskId: string | null) {
  const workspace = () => useUiStore.getState().workspaces[workspaceKey(taskId)] ?? EMPTY_WORKSPACE;
  const isActiveTask = () => useUiStore.getState().activeRightPanelConvId === taskId;
  const store = createStore<LocalReviewState>(() => ({
    status: null,
    error: null,
    loading: true,
    selection: workspace().reviewSelection ?? null,
    diff: null,
    asking: false,
  }));
  const { getState: get, setState: set } = store;
  const latest = { status: 0, diff: 0 };
  let changing = false;

  async function refresh(): Promise<void> {
    const ticket = ++latest.status;
    set({ loading: true, error: null, asking: false });
    const answer = await request(window.api.review.status({ conversationId: taskId ?? undefined }));
    if (ticket !== latest.status) return;
    if (answer.success) set({ status: answer.data, loading: false });
    else set({ status: null, error: `Error: ${answer.error || 'Repository status unavailable.'}`, loading: false });
    await loadDiff();
  }

  /** Answers the diff if it is now shown, and nothing if a later load took its place. */
  async function loadDiff(): Promise<IpcResult<ReviewDiff> | undefined> {
    const ticket = ++latest.diff;
    const { status, selection } = get();
    if (!status || !selection) return;
    const diff = await request(window.api.review.diff({ cwd: status.cwd, ...selection }));
    if (ticket !== latest.diff) return;
    set({ diff });
    return diff;
  }

  function select(selection: Selection): ReturnType<typeof loadDiff> {
    set({ selection, diff: null, asking: false });
    useUiStore.getState().updateWorkspace({ ...workspace(), reviewSelection: selection }, taskId);
    return loadDiff();
  }

  /** One change at a time, and only on a list that is not about to be replaced. */
  async function exclusively(work: (cwd: string) => Promise<void>): Promise<void> {
    const { status, loading } = get();
    if (!status || loading || changing) return;
    changing = true;
    await work(status.cwd);
    changing = false;
  }

  async function change(action: Action, cwd: string, path: string): Promise<void> {
    const answer = await request(window.api.review[action]({ cwd, path }));
    if (!answer.success) return void toast.error(`Error: ${answer.error || `${action} failed`}`);
    if (action !== 'discard') void select({ path, staged: action === 'stage' });
    if (!isActiveTask()) return;
    void refresh();
    toast.success(`${DONE[action]} ${path}`);
  }

  const askToDiscard = (path: string) =>
    exclusively(async () => {
      if ((await select({ path, staged: false }))?.success) set({ asking: true });
    });

  const discardShown = () =>
    exclusively(async (cwd) => {
      const { selection, diff: seen } = get();
      if (!selection || !seen?.success) return;
      set({ asking: false });
      const now = await request(window.api.review.diff({ cwd, ...selection }));
      if (!now.success) return void toast.error(`Error: ${now.error}`);
      if (now.data.diff === seen.data.diff) return change('discard', cwd, selection.path);
      toast.warning(`${selection.path} changed meanwhile. Check it again.`);
      await loadDiff();
    });

  function sendHunk(hunk: string): void {
    const { selection } = get();
    if (!selection || !isActiveTask()) return;
    const paragraphs = [
      `In \`${selection.path}\`, the following hunk needs fixing:`,
      fencedDiff(hunk),
      'Please review and propose a fix. Explain the change before writing the code.',
    ];
    useUiStore.getState().seedComposeDraft(paragraphs.join('\n\n'));
    toast.success('Added review context to this task’s input');
  }

  return {
    store,
    refresh,
    select,
    stage: (path: string) => exclusively((cwd) => change('stage', cwd, path)),
    unstage: (path: string) => exclusively((cwd) => change('unstage', cwd, path)),
    askToDiscard,
    keepShown: () => set({ asking: false }),
    discardShown,
    sendHunk,
  };
}
