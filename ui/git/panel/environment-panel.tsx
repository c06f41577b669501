// What the selected task works on and with: its repository, its GitHub link and its sources.

import { FileDiff, Folder, GitBranch, GitCommitHorizontal, GitFork, Monitor } from 'lucide-react';
import { errorMessage } from '#bridge';
import { Banner, Button, ListRow, MenuRow, PopoverMenu, showInvisible } from '#ui/kit';
import { toast, useChatStore, useEnvironment, useUiStore } from '#ui/state';
import { BranchPickerPopover, type PopoverProps } from '../environment/branch-picker';
import { useEnvironmentGitAction } from '../environment/git-action';
import { changeWorkingFolder, useSelectedTask, workModeOf } from '../environment/task-location';
import { LineCounts } from '../line-counts';
import { GitHubSection } from './github-section';
import styles from './panel.module.css';
import { PopoverRow } from './popover-row';
import { SourcesSection } from './sources-section';

/**
 * Reads the repository snapshot and the selected task once and hands them down to the rows. Rows
 * that can change the repository get `refresh`, so the numbers here are read again after a branch
 * change or a push. An error puts a banner above the rows and does not replace them: the snapshot
 * at hand stays visible, and Retry stays disabled while a read is under way.
 */
export function EnvironmentPanel() {
  const environment = useEnvironment();
  const { snapshot, loading, error, refresh } = environment;
  const { cwd, branch, ahead, behind } = snapshot;
  // Takes the whole environment and gives back the commit row's label, disabled state and click
  // handler. Its dialog has to be rendered here too, otherwise the row could not show it.
  const action = useEnvironmentGitAction(environment);
  const task = useSelectedTask();
  // Blocks the branch row while a reply is streaming, so the branch is not switched from here in
  // the middle of it.
  const isStreaming = useChatStore((chat) => chat.isStreaming);

  return (
    <div className={styles.panel}>
      {action.commitDialog}
      {error && (
        <Banner
          tone="error"
          className={styles.alert}
          actions={
            <Button size="sm" variant="secondary" disabled={loading} onClick={refresh}>
              Retry
            </Button>
          }
        >
          Repository status unavailable; displayed values may be stale. {error}
        </Banner>
      )}
      <section>
        <ListRow
          icon={FileDiff}
          label="Changes"
          trailing={
            <span className="push">
              <LineCounts {...snapshot} />
            </span>
          }
          onClick={() => useUiStore.getState().setActiveTool('review')}
        />
        <PopoverRow icon={Monitor} label={workModeOf(task)} aria-haspopup="menu">
          {(popover) => <WorkModePopover {...popover} />}
        </PopoverRow>
        <PopoverRow
          icon={GitBranch}
          label={showInvisible(branch ?? 'detached HEAD')}
          title={ahead > 0 || behind > 0 ? `↑${ahead} ↓${behind}` : undefined}
          disabled={isStreaming || !cwd}
        >
          {(popover) => <BranchPickerPopover {...popover} cwd={cwd} onChanged={refresh} />}
        </PopoverRow>
        <ListRow
          icon={GitCommitHorizontal}
          label={action.commitLabel}
          disabled={action.commitDisabled}
          onClick={action.handleCommitOrPush}
        />
      </section>
      <GitHubSection task={task} snapshot={snapshot} onPushed={refresh} />
      <SourcesSection />
    </div>
  );
}

/**
 * Both entries close the popover before they act, so it does not stay open beside the folder
 * choice or the worktree modal.
 */
function WorkModePopover(popover: PopoverProps) {
  async function changeFolder(): Promise<void> {
    popover.onClose();
    try {
      // A result without a folder passes silently and shows no success message. A thrown failure
      // ends in the toast below, because nothing awaits this handler's result.
      const folder = await changeWorkingFolder('Could not save default folder');
      if (folder) toast.success(`Default working folder: ${folder.name}`);
    } catch (error) {
      toast.error(`Error: ${errorMessage(error)}`);
    }
  }

  function manageWorktrees(): void {
    popover.onClose();
    useUiStore.getState().openWorktreeModal();
  }

  return (
    <PopoverMenu {...popover} ariaLabel="Work mode" minWidth={240}>
      <MenuRow icon={Folder} label="Change default working folder…" onSelect={changeFolder} />
      <MenuRow icon={GitFork} label="Worktree manager" onSelect={manageWorktrees} />
    </PopoverMenu>
  );
}
