// Cloning a repository and linking it to a project. A clone can take minutes, so all of this acts for the task that
// started it and needs no view.

import { create } from 'zustand';
import { type Conversation, errorMessage, type GitHubRepository } from '#bridge';
import { confirmAction } from '#ui/kit';
import { dataOf, toast, useChatStore, useUiStore } from '#ui/state';
import { moveTask, projectAt } from '../environment/task-location';
import { github } from './github';
import { linkRepo } from './repo-link';

export type TaskInProject = Conversation & { projectId: string };

/** The full name of the repository that is being cloned or linked. */
export const useBusyRepository = create<string | null>(() => null);

async function whileBusy<Result>({ fullName }: GitHubRepository, work: () => Promise<Result>): Promise<Result> {
  useBusyRepository.setState(fullName);
  const result = await work();
  useBusyRepository.setState((busy) => (busy === fullName ? null : busy));
  return result;
}

function failed(what: string, error: string): false {
  toast.error(`${what}: ${error}`);
  return false;
}

/** Answers whether the project has the repository now. */
export async function linkExistingClone(repo: GitHubRepository, localPath: string, task: TaskInProject) {
  const linked = await whileBusy(repo, () => linkRepo(task.projectId, repo, localPath));
  return linked.success || failed('Link failed', linked.error);
}

/** Answers whether there is a new clone. */
export async function cloneAndLink(repo: GitHubRepository, task: TaskInProject): Promise<boolean> {
  const picked = await github.pickCloneDir();
  if (!picked.success) return failed('Folder pick failed', picked.error);
  if (!picked.data) return false;
  const target = await github.resolveCloneTarget(picked.data, repo.name);
  if (!target.success) return failed('Could not resolve clone target', target.error);

  return whileBusy(repo, async () => {
    toast.info(`Cloning ${repo.fullName}…`);
    const cloned = await github.clone(repo.owner, repo.name, target.data.targetPath);
    if (!cloned.success) return failed('Clone failed', cloned.error);
    const { localPath } = cloned.data;
    toast.success(`Cloned to ${localPath}`);
    const linked = await linkRepo(task.projectId, repo, localPath);
    if (!linked.success) toast.warning(`Cloned, but could not link to project: ${linked.error}`);
    await offerSwitch(repo, localPath, task).catch((error) =>
      toast.warning(`Workspace switch failed: ${errorMessage(error)}`),
    );
    return true;
  });
}

async function offerSwitch(repo: GitHubRepository, localPath: string, task: TaskInProject): Promise<void> {
  // A task never leaves its worktree, and over another task the question would seem to be about that one.
  if (task.worktreePath || useChatStore.getState().activeConversationId !== task.id) return;
  const question = `Switch workspace to ${localPath}? Local git operations will target the cloned repo.`;
  if (!(await confirmAction(question))) return;

  // The folder of a project holds over the application's, so such a task has to move to the clone's project.
  if ((await dataOf(window.api.projects.get(task.projectId), 'unknown')).path) {
    const { id } = await projectAt(localPath);
    await dataOf(linkRepo(id, repo, localPath), 'unknown');
    await moveTask(task.id, id, 'unknown');
  } else {
    await dataOf(window.api.files.setWorkdir(localPath), 'unknown');
    useUiStore.getState().refreshWorkspaceContext();
  }
}
