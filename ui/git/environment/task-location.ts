// Where a task works, and the ways to change that.

import type { Conversation, Project, WorkdirInfo } from '#bridge';
import { dataOf, useChatStore, useProjectsStore, useUiStore } from '#ui/state';

export function useSelectedTask(): Conversation | undefined {
  const taskId = useChatStore((chat) => chat.activeConversationId);
  return useChatStore((chat) => chat.conversations).find(({ id }) => id === taskId);
}

export const workModeOf = (task?: Conversation) => (task?.worktreePath ? 'Worktree' : 'Local');

/** The task may work in another folder afterwards. A failure is thrown. */
export async function moveTask(taskId: string, projectId: string | null, fallback: string): Promise<void> {
  await dataOf(window.api.projects.assignConversation(taskId, projectId), fallback);
  await useChatStore.getState().loadConversations();
  useUiStore.getState().refreshWorkspaceContext();
}

/** The project whose folder this is, made if there is none. A failure is thrown. */
export async function projectAt(path: string): Promise<Project> {
  const project = await dataOf(window.api.projects.ensureForPath(path), 'Could not create project for current folder');
  await useProjectsStore.getState().loadProjects();
  return project;
}

/** Asks for the folder of all tasks that have none of their own. Null when the user cancels; a failure is thrown. */
export async function changeWorkingFolder(fallback: string): Promise<WorkdirInfo | null> {
  const picked = await dataOf(window.api.files.pickWorkdir(), 'Folder picker failed');
  if (!picked) return null;
  const saved = await dataOf(window.api.files.setWorkdir(picked.path), fallback);
  useUiStore.getState().refreshWorkspaceContext();
  return saved;
}
