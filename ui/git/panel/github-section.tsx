/*
 * Shows which GitHub repository the task's project is linked to, and offers the actions that
 * follow from that link. Without a link there is only the row that opens the repository picker;
 * with one, the pull request list appears, and on a named branch also the row for a new pull
 * request. Connection status comes from the shared GitHub store, while the open dialogs and the
 * list of pull requests opened from this chat are local state. Closing the pull request dialog
 * reads both that list and the repository snapshot again.
 */
import { createLucideIcon, GitPullRequest, GitPullRequestCreate } from 'lucide-react';
import { useEffect, useState } from 'react';
import { type Conversation, type ConversationPullRequest, errorMessage } from '#bridge';
import { ListRow, MenuSectionLabel, SectionHeader, showInvisible } from '#ui/kit';
import { type EnvironmentSnapshot, toast } from '#ui/state';
import { useOneAtATime } from '../actions';
import { moveTask, projectAt } from '../environment/task-location';
import { github } from '../github/github';
import { PullRequestDialog, type PullRequestSubject } from '../github/pull-request-dialog';
import { PullRequestListPopover } from '../github/pull-request-list';
import { useRepoLink } from '../github/repo-link';
import { RepositoryPickerDialog } from '../github/repository-picker';
import { useGitHubStore } from '../github/store';
import { PopoverRow } from './popover-row';

const GitHubMark = createLucideIcon('github-mark', [
  [
    'path',
    {
      key: 'body',
      d: 'M15 22v-4a4.8 4.8 0 0 0-1-3.5c3 0 6-2 6-5.5a5 5 0 0 0-1-3.5 7 7 0 0 0 0-3.5s-1 0-3 1.5a21 21 0 0 0-8 0C6 2 5 2 5 2a7 7 0 0 0 0 3.5A5 5 0 0 0 4 9c0 3.5 3 5.5 6 5.5A4.8 4.8 0 0 0 9 18v4M9 18c-4.5 2-5-2-7-2',
    },
  ],
]);

const NO_FOLDER = 'Open a folder (Files → Workspace) before linking a GitHub repo — Oskavel needs a project root.';

interface GitHubSectionProps {
  task?: Conversation;
  snapshot: EnvironmentSnapshot;
  /** The branch may have been pushed. */
  onPushed(): void;
}

export function GitHubSection({ task, snapshot, onPushed }: GitHubSectionProps) {
  const { cwd, branch, hasChanges, ahead } = snapshot;
  // Looked up by project, not by task: a task without a project has to be given one before it can
  // be linked.
  const link = useRepoLink(task?.projectId);
  const connected = useGitHubStore(({ status }) => status?.connected);
  const { run } = useOneAtATime((error) => toast.error(errorMessage(error)));
  const [picking, setPicking] = useState(false);
  // Link, branch and folder as they were at the click. A branch change while the dialog is open
  // does not alter what it was opened for.
  const [proposed, setProposed] = useState<PullRequestSubject | null>(null);
  const opened = useOpenedPullRequests(task?.id, proposed !== null);

  // The store does not refresh by itself, so the section asks when it mounts. `void` keeps the
  // promise from being returned, as React expects a cleanup function or nothing.
  useEffect(() => void useGitHubStore.getState().refreshStatus(), []);

  // A task that already has a project goes straight to the picker. Otherwise the task is first
  // moved to the project of the open folder, which needs both a folder and a task; if one is
  // missing, a message says so and nothing is opened.
  async function openPicker(): Promise<void> {
    if (!task?.projectId) {
      if (!cwd) return toast.warning(NO_FOLDER);
      if (!task) return toast.error('No active conversation. Start a chat first.');
      // Must finish before `picking` is set. If it throws, the picker stays closed and the error
      // goes to the toast given to `useOneAtATime`. The picker itself is rendered only once `task`
      // arrives with its project id.
      await moveTask(task.id, (await projectAt(cwd)).id, 'Could not assign conversation to project');
    }
    setPicking(true);
  }

  // Runs however the dialog ends, since the branch may have been pushed even if no pull request
  // came of it.
  function closeDialog(): void {
    setProposed(null);
    onPushed();
  }

  // On the default branch a pull request needs something to carry: with no changes and `ahead` 0
  // the row is disabled, with `ahead` 1 it reads "New PR from main…" and can be clicked. On
  // another branch it stays enabled.
  const onDefault = branch === link?.defaultBranch;
  return (
    <section>
      <SectionHeader label="GitHub" />
      <ListRow
        icon={GitHubMark}
        label={link?.fullName ?? (connected ? 'Link GitHub repo…' : 'Connect GitHub…')}
        trailing={link && <span className="caption push">{link.localPath ? 'local' : 'remote'}</span>}
        title={
          link ? `Default branch: ${link.defaultBranch}` : 'Pick a GitHub repository to associate with this project'
        }
        onClick={() => run(openPicker)}
      />
      {link && (
        <PopoverRow key={link.fullName} icon={GitPullRequest} label="Pull requests">
          {(popover) => <PullRequestListPopover {...popover} link={link} />}
        </PopoverRow>
      )}
      {link && branch && branch !== 'HEAD' && (
        <ListRow
          icon={GitPullRequestCreate}
          label={showInvisible(onDefault ? `New PR from ${branch}…` : `New PR (${branch} → ${link.defaultBranch})`)}
          title="Push the current branch and open a pull request"
          disabled={onDefault && !hasChanges && ahead === 0}
          onClick={() => setProposed({ link, head: branch, cwd, conversationId: task?.id })}
        />
      )}
      {opened.length > 0 && <MenuSectionLabel>Opened from this chat</MenuSectionLabel>}
      {opened.map(({ prNumber, title, htmlUrl }) => (
        <ListRow
          key={htmlUrl}
          leading={<code>#{prNumber}</code>}
          label={title}
          title={htmlUrl}
          onClick={() => github.openInBrowser(htmlUrl)}
        />
      ))}

      {task?.projectId && (
        <RepositoryPickerDialog
          open={picking}
          task={{ ...task, projectId: task.projectId }}
          onClose={() => setPicking(false)}
        />
      )}
      {proposed && <PullRequestDialog {...proposed} onClose={closeDialog} />}
    </section>
  );
}

/**
 * `dialogOpen` is not used inside the effect; as a dependency it makes the list load again when
 * the dialog opens or closes, which brings in a pull request just created. A failed answer empties
 * the list.
 */
function useOpenedPullRequests(taskId: string | undefined, dialogOpen: boolean): ConversationPullRequest[] {
  const [pulls, setPulls] = useState<ConversationPullRequest[]>([]);
  useEffect(() => {
    if (!taskId) return;
    // Belongs to this run of the effect alone. The cleanup clears it, so a late answer for a
    // previous task cannot overwrite the list of the present one.
    let current = true;
    void github
      .listConversationPullRequests(taskId)
      .then((answer) => current && setPulls(answer.success ? answer.data : []));
    return () => {
      current = false;
    };
  }, [taskId, dialogOpen]);
  return pulls;
}
