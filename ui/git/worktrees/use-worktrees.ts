// The worktrees of the repository that the manager was opened for. When it closes, or comes to mean another
// repository, whatever is still on its way ends without a trace in it.

import { useEffect, useRef, useState } from 'react';
import { errorMessage, type WorktreeEntry } from '#bridge';
import { confirmAction } from '#ui/kit';
import { dataOf, toast, useChatStore, useProjectsStore, useUiStore } from '#ui/state';
import { confirmRemoval } from './removal';

interface State {
  /** Null until a list has loaded. Git names the main worktree first. */
  listed: { cwd: string; worktrees: WorktreeEntry[] } | null;
  loading: boolean;
  /**
   * May stand beside a loading list: the error of a failed change is kept while the list is
   * fetched again.
   */
  error: string | null;
  creating: boolean;
  /** The path of the one that is being removed. */
  removing: string | null;
}

/**
 * Spread into an update to clear both progress marks at once.
 */
const IDLE = { creating: false, removing: null };

export function useWorktrees() {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  const revision = useUiStore((ui) => ui.workspaceContextRevision);
  const projectId = useUiStore((ui) => ui.worktreeModalProjectId);
  const projectPath = useProjectsStore(({ projects }) => projects.find(({ id }) => id === projectId)?.path);
  const [state, setState] = useState<State>({ listed: null, loading: true, error: null, ...IDLE });
  const update = (fields: Partial<State>) => setState((before) => ({ ...before, ...fields }));
  // The number of the newest request. Each `list` call and each cleanup of the effect raises it,
  // so a reply whose number no longer matches is out of date and is dropped.
  const latest = useRef(0);
  // A ref and not state, because it must block a second click that comes before the next render.
  const changing = useRef(false);

  // Starts afresh when the task or repository changes. A change still under way for the old one
  // will not clear its own marks, so they are cleared here. For example, the first list takes
  // number 1, the cleanup makes it 2 and the next list takes 3; a late reply to 1 then changes
  // nothing.
  useEffect(() => {
    changing.current = false;
    update(IDLE);
    void list();
    return () => void latest.current++;
  }, [taskId, revision, projectId, projectPath]);

  async function findFolder(): Promise<string> {
    // Without a project the folder of the task counts. A project whose path is unknown is an
    // error, so the list never silently falls back to the task's folder.
    if (!projectId)
      return (await dataOf(window.api.files.getWorkdir(taskId ?? undefined), 'Task folder unavailable')).path;
    if (!projectPath) throw new Error('Project folder unavailable');
    return projectPath;
  }

  async function list(keptError: string | null = null): Promise<void> {
    const number = ++latest.current;
    // Setting `listed` to null also blocks `change` until the new list is there.
    update({ listed: null, loading: true, error: keptError });
    try {
      const cwd = await findFolder();
      const worktrees = await dataOf(window.api.worktree.list({ cwd }), 'Could not list worktrees');
      if (number === latest.current) update({ listed: { cwd, worktrees }, loading: false });
    } catch (error) {
      if (number === latest.current) update({ error: errorMessage(error), loading: false });
    }
  }

  /** Runs one change at a time. The list is loaded again once the change has called `done`, even if it fails later. */
  async function change(work: (step: { cwd: string; isCurrent(): boolean; done(): void }) => Promise<void>) {
    if (changing.current || !state.listed) return;
    changing.current = true;
    const number = latest.current;
    const isCurrent = () => number === latest.current;
    let changed = false;
    const done = () => {
      changed = true;
    };
    // A failure becomes its message and success becomes null, so the steps below run in both
    // cases.
    const error = await work({ cwd: state.listed.cwd, isCurrent, done }).then(() => null, errorMessage);
    // Once the effect has run again, `changing` may already belong to a newer change and must not
    // be cleared from here.
    if (!isCurrent()) return;
    changing.current = false;
    update({ ...IDLE, error });
    // Passes the error on, because `list` would otherwise wipe it on starting.
    if (changed) await list(error);
  }

  const create = (branch: string, path: string, onCreated: () => void) =>
    change(async ({ cwd, isCurrent, done }) => {
      // Thrown inside the work, so it ends up in `error` like a failed call, and no reload
      // follows.
      if (!branch || !path) throw new Error('Branch and path are required');
      update({ creating: true, error: null });
      const created = await dataOf(window.api.worktree.create({ cwd, branch, path }), 'Could not create worktree');
      if (!isCurrent()) return;
      // Called before the question and the new task. If `createTask` fails, the new worktree still
      // shows up in the list, together with the error.
      done();
      toast.success(`Worktree created at ${created.path}`);
      onCreated();
      if (!(await confirmAction(`Create a new thread for worktree '${created.branch}'?`))) return;
      const newTaskId = await createTask(created.path, projectId);
      // The repository may have changed during the question or the calls; then the new task stays,
      // but the view is not moved to it.
      if (!isCurrent()) return;
      useUiStore.getState().closeWorktreeModal();
      void useChatStore.getState().selectConversation(newTaskId);
    });

  const remove = (path: string) =>
    change(async ({ cwd, isCurrent, done }) => {
      // This rejects when a task is running in the folder, and the message becomes the `error` of
      // the manager.
      if (!(await confirmRemoval(path))) return;
      if (isCurrent()) update({ removing: path, error: null });
      // A confirmed removal goes ahead even if the manager has moved on meanwhile; only the
      // progress mark and the toast depend on `isCurrent`.
      await dataOf(window.api.worktree.remove({ path, cwd }), 'Could not remove worktree');
      done();
      if (isCurrent()) toast.success('Worktree removed');
    });

  return { ...state, list, create, remove };
}

/**
 * The conversations are loaded last, after the project has been assigned and before the caller
 * selects the returned id.
 */
async function createTask(worktreePath: string, projectId: string | null): Promise<string> {
  const { activeModel, loadConversations } = useChatStore.getState();
  const sent = window.api.conversation.create(activeModel, { kind: 'worktree', worktreePath });
  const { id } = await dataOf(sent, 'Could not create worktree task');
  if (projectId) await useProjectsStore.getState().assignConversation(id, projectId);
  await loadConversations();
  return id;
}
