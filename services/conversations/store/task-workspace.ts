import { trimmedText } from '#services/base';
import { getActiveWorkspace } from '#services/settings';
import { getProject } from '../projects/projects';
import { getConversation } from './conversations';

/** The folder that a task works in: its worktree, else its project's folder, else the active workspace. */
export function getTaskWorkspace(conversationId?: string | null): string {
  if (conversationId === undefined || conversationId === null) return getActiveWorkspace();
  if (!trimmedText(conversationId)) throw new Error('A valid task ID is required.');
  const task = getConversation(conversationId);
  if (!task) throw new Error('The task no longer exists.');
  return task.worktreePath || getProjectWorkspace(task.projectId);
}

/** The folder of a project, or the active workspace when there is no such project. */
export function getProjectWorkspace(projectId?: string | null): string {
  return (projectId && getProject(projectId)?.path) || getActiveWorkspace();
}
