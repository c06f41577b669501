// Removing a worktree takes the folder from under the tasks that work in it.

import { type Conversation, UNTITLED_CONVERSATION } from '#bridge';
import { confirmAction } from '#ui/kit';
import { comparablePath, dataOf, useChatStore } from '#ui/state';

const NAMED_TASKS = 10;

/** Asks the user. It throws while one of the tasks is running. */
export async function confirmRemoval(path: string): Promise<boolean> {
  const tasks = await idleTasksIn(path);
  if (!(await confirmAction(`Remove worktree at ${path}?${consequence(tasks)}`))) return false;
  // A turn may have begun while the question stood.
  await idleTasksIn(path);
  return true;
}

async function idleTasksIn(path: string): Promise<Conversation[]> {
  await useChatStore.getState().loadConversations();
  const projects = await dataOf(window.api.projects.list({ includeArchived: true }), 'Could not remove worktree');
  const tasks = useChatStore.getState().conversations.filter(({ worktreePath, projectId }) => {
    const folder = worktreePath ?? projects.find(({ id }) => id === projectId)?.path;
    return folder && `${comparablePath(folder)}/`.startsWith(`${comparablePath(path)}/`);
  });
  for (const task of tasks) {
    const { activeTurn, orphaned } = await dataOf(window.api.turn.getState(task.id), 'Could not remove worktree');
    if (activeTurn && !orphaned) throw new Error(`"${titleOf(task)}" is running in this worktree. Stop it first.`);
  }
  return tasks;
}

function consequence(tasks: Conversation[]): string {
  if (tasks.length === 0) return '';
  const who = tasks.length === 1 ? '1 task works' : `${tasks.length} tasks work`;
  const names = tasks.slice(0, NAMED_TASKS).map(titleOf).join(', ');
  return `\n\n${who} there and can no longer run: ${names}${tasks.length > NAMED_TASKS ? ', …' : ''}`;
}

const titleOf = (task: Conversation) => task.title ?? UNTITLED_CONVERSATION;
