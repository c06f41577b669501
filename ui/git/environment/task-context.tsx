// The composer's line that tells where the task works, and what can be done about that place.

import { useEffect, useRef, useState } from 'react';
import { errorMessage } from '#bridge';
import { Banner, Button, focusComposer, ListRow, MenuSeparator, PopoverMenu, Select, showInvisible } from '#ui/kit';
import {
  dataOf,
  type RightPanelToolId,
  toast,
  useChatStore,
  useEnvironment,
  useProjectsStore,
  useUiStore,
} from '#ui/state';
import { useOneAtATime } from '../actions';
import { BranchPickerPopover } from './branch-picker';
import styles from './environment.module.css';
import { useEnvironmentGitAction } from './git-action';
import { changeWorkingFolder, moveTask, useSelectedTask, workModeOf } from './task-location';

/**
 * One button with two popovers. A single state says which of them is shown, so the details give
 * way to the branches and both are never open together. The environment is read once and shared
 * with the Git action, which keeps the folder, the branch and the commit row in step with each
 * other.
 */
export function TaskContext() {
  const environment = useEnvironment();
  const { snapshot, loading, error, statusReady, refresh } = environment;
  const { cwd, branch } = snapshot;
  const action = useEnvironmentGitAction(environment);
  const { busy, run } = useOneAtATime((failure) => toast.error(errorMessage(failure)));
  const task = useSelectedTask();
  const isStreaming = useChatStore((chat) => chat.isStreaming);
  const projects = useProjectsStore((state) => state.projects);
  const trigger = useRef<HTMLButtonElement>(null);
  const [shown, setShown] = useState<'details' | 'branches' | null>(null);

  // Depends on the id alone: a reload of the same task leaves the popover open, another task
  // closes it.
  useEffect(() => setShown(null), [task?.id]);
  // An effect may return nothing but its cleanup, so void discards the promise.
  useEffect(() => void useProjectsStore.getState().loadProjects(), []);

  const project = projects.find(({ id }) => id === task?.projectId);
  // The last part that is not empty: "/work/app/" splits into "", "work", "app" and "", which
  // gives "app". Backslashes split too. An empty path gives undefined.
  const folderName = cwd.split(/[/\\]/).findLast(Boolean);
  // The project's name comes first, then the folder's. The last two texts show when neither is
  // known, during loading and after it.
  const place = project?.name ?? folderName ?? (loading ? 'Loading context…' : 'Location unavailable');
  // The filter drops a missing branch along with its separator: "app · Local".
  const summary = [place, workModeOf(task), branch && showInvisible(branch)].filter(Boolean).join(' · ');
  // The worktree holds over the project. A project without a path lends the task no folder, so it
  // counts as having none of its own.
  const ownFolder = task?.worktreePath ? 'worktree' : project?.path && 'project';
  // The two folder commands set the application's folder, which has no effect on a task with its
  // own. Hence they are locked for it, as they are during a turn.
  const folderLocked = isStreaming || busy || Boolean(ownFolder);
  const close = () => setShown(null);

  function toggle(): void {
    // The button closes whichever popover is open, also the branches, and opens the details if
    // there is none.
    setShown(shown ? null : 'details');
    // Still the value from before the click, so the status is asked for on opening and not on
    // closing.
    if (!shown) void refresh();
  }

  /** A dialog gives the focus back to where it found it, and this popover is gone by then. */
  function leaveFor(next: () => void): void {
    // Must come before the next step: a dialog remembers the focus as it opens, and would
    // otherwise remember a row that is about to vanish.
    focusComposer();
    close();
    next();
  }

  // A row that leaves the popover and shows a tool in the right panel.
  const tool = (label: string, id: RightPanelToolId) => (
    <ListRow label={label} onClick={() => leaveFor(() => useUiStore.getState().setActiveTool(id))} />
  );

  /** The control is disabled while its action runs, and would drop the focus. */
  function start(work: () => Promise<unknown>): void {
    // Has to happen before run marks the view as busy. The popover itself takes the focus, so the
    // keyboard stays inside it; with the focus outside a dialog nothing moves.
    document.activeElement?.closest<HTMLElement>('[role="dialog"]')?.focus();
    // A failure needs no handling by the caller, since run turns it into a toast. A second start
    // during the first is ignored.
    void run(work);
  }

  return (
    <>
      <Button
        ref={trigger}
        size="sm"
        plain
        tone="muted"
        caret="down"
        aria-label={`Task context: ${summary}`}
        aria-haspopup="dialog"
        aria-expanded={shown === 'details'}
        title={cwd || 'Task location'}
        onClick={toggle}
      >
        <span className={styles.summary}>
          <span className="truncate">{place}</span>
          <span>{` · ${workModeOf(task)}`}</span>
          {branch && <span className="truncate">{` · ${showInvisible(branch)}`}</span>}
        </span>
      </Button>

      <PopoverMenu
        open={shown === 'details'}
        onClose={close}
        anchorRef={trigger}
        align="top-start"
        width={360}
        role="dialog"
        ariaLabel="Task context details"
        className={styles.details}
      >
        <div className={`stack ${styles.about}`}>
          <p className="hint break">{cwd ? <code>{cwd}</code> : 'Location unavailable'}</p>
          {error && (
            <Banner tone="warning" role="alert">
              Repository status unavailable. {error}
            </Banner>
          )}
          <div className="inline">
            <span className="label">Project</span>
            <Select
              aria-label="Task project"
              className="grow"
              value={project?.id ?? ''}
              options={[
                { value: '', label: 'No project' },
                ...projects.map(({ id, name }) => ({ value: id, label: name })),
              ]}
              disabled={!task || isStreaming || busy}
              onChange={(id) => task && start(() => moveTask(task.id, id || null, 'Could not change task project'))}
            />
          </div>
        </div>
        <MenuSeparator />
        <div className={styles.actions}>
          <ListRow label="Copy path" disabled={!cwd || busy} onClick={() => start(() => copyPath(cwd))} />
          <ListRow label="Reveal folder" disabled={!cwd || busy} onClick={() => start(() => revealFolder(task?.id))} />
          {tool('Files', 'files')}
          {tool('Review changes', 'review')}
          <ListRow
            label="Switch or create branch"
            disabled={!statusReady || isStreaming}
            onClick={() => setShown('branches')}
          />
          <ListRow
            label={action.commitLabel}
            disabled={action.commitDisabled}
            onClick={() => leaveFor(action.handleCommitOrPush)}
          />
          <ListRow label="Worktree manager" onClick={() => leaveFor(useUiStore.getState().openWorktreeModal)} />
          {tool('Plan details', 'plan')}
          {tool('Sources', 'sources')}
          {tool('Environment details', 'environment')}
          <ListRow
            label="Change working folder"
            disabled={folderLocked}
            onClick={() => start(() => changeWorkingFolder('Could not save working folder'))}
          />
          <ListRow label="Use launch folder" disabled={folderLocked} onClick={() => start(resetWorkingFolder)} />
        </div>
        {ownFolder && <p className={`caption ${styles.about}`}>This task uses its {ownFolder} folder.</p>}
      </PopoverMenu>

      <BranchPickerPopover
        open={shown === 'branches'}
        onClose={close}
        anchorRef={trigger}
        cwd={cwd}
        onChanged={refresh}
      />
      {action.commitDialog}
    </>
  );
}

/**
 * The toast follows the write, so a refused clipboard shows the error and not this success.
 */
async function copyPath(path: string): Promise<void> {
  await dataOf(window.api.clipboard.writeText(path), 'Could not copy path');
  toast.success('Path copied');
}

/**
 * Sends the task and not the path that is on display, which leaves finding the folder to the back
 * end. Without a selected task the id is undefined.
 */
function revealFolder(conversationId?: string) {
  return dataOf(window.api.files.openInExplorer({ conversationId }), 'Could not reveal folder');
}

/**
 * Clears the folder that was chosen for the application. The context is refreshed after the
 * request has succeeded, as an earlier refresh could still read the old folder.
 */
async function resetWorkingFolder(): Promise<void> {
  await dataOf(window.api.files.clearWorkdir(), 'Could not reset working folder');
  useUiStore.getState().refreshWorkspaceContext();
}
