// Splits a piece of work off into a task of its own. No turn starts there: the prompt waits as its first message.

import { randomUUID } from 'node:crypto';
import { type SpawnedTask, type SpawnTaskInput, type SpawnTaskResult, tasks } from '#bridge';
import { cutText, requiredText, trimmedText, userDataPath } from '#services/base';
import { emitChatEvent, getConversation, getTaskWorkspace, saveMessage } from '#services/conversations';
import { runGit } from '#services/git';
import { enqueueAsyncEvent } from '#services/turns';
import { type AgentWorktreeManager, createAgentWorktreeManager } from '../worktrees/manager';
import { createChildTask } from './child-task';

/**
 * Maximum characters per field. Longer text is cut, not refused.
 */
const MAX_LENGTHS = { sourceConversationId: 160, title: 80, prompt: 16_000, tldr: 500 };

export async function spawnTask(input: SpawnTaskInput): Promise<SpawnTaskResult> {
  // Checks and cuts one field. The field name goes into the label, so an error says which one is
  // at fault.
  const required = (field: keyof typeof MAX_LENGTHS) =>
    cutText(requiredText(input[field], `spawn_task: ${field}`), MAX_LENGTHS[field]);
  const sourceConversationId = required('sourceConversationId');
  const title = required('title');
  const prompt = required('prompt');
  // A missing or blank summary becomes null, and its line is then left out of both link messages.
  const tldr = cutText(trimmedText(input.tldr), MAX_LENGTHS.tldr) || null;
  const source = getConversation(sourceConversationId);
  if (!source) throw new Error('spawn_task: source conversation not found');

  const taskId = randomUUID();
  // A folder named by the caller is used as given, so it fails loudly if it is no repository. The
  // source's own workspace is tested first and may turn out to have no repository.
  const repository = typeof input.cwd === 'string' ? input.cwd : await repositoryOf(source.id);
  // Made before anything is stored, so a failure here leaves no half-made task. Without a
  // repository this is undefined and the child becomes a local task.
  const worktree = await defaultWorktreeManager(repository)?.create(taskId);
  const model = trimmedText(input.model) || source.model;
  const conversationId = createChildTask(source, { title, model, worktree });

  // An absent worktree turns into nulls, which the event and the answer carry as explicit values.
  const { path: worktreePath = null, branch = null } = worktree ?? {};
  const spawned = { taskId, sourceConversationId, conversationId, title, tldr, worktreePath, branch };
  // Saved before the prompt, so the child's transcript opens with where it came from.
  saveLinks(spawned);
  saveMessage({ id: randomUUID(), conversationId, role: 'user', content: prompt, model });
  const payload = { taskId, title, tldr, childConversationId: conversationId, worktreePath, branch };
  // Queued for the source, whose agent learns of the child this way; the child gets no event.
  enqueueAsyncEvent({ conversationId: source.id, kind: 'tasks:spawn-completed', payload });
  emitChatEvent(tasks.onSpawned, spawned);
  // The prompt is added only to this answer. The event and the message to the source go without
  // it.
  return { ...spawned, prompt };
}

/** None in a plain folder, and before the first commit. */
async function repositoryOf(conversationId: string): Promise<string | undefined> {
  const workspace = getTaskWorkspace(conversationId);
  // Fails both outside a repository and in one without commits, where HEAD names nothing yet.
  const { code } = await runGit(['rev-parse', '--verify', 'HEAD'], workspace);
  return code === 0 ? workspace : undefined;
}

function defaultWorktreeManager(baseCwd?: string): AgentWorktreeManager | undefined {
  return baseCwd ? createAgentWorktreeManager({ baseCwd, workspacesRoot: userDataPath('spawn-worktrees') }) : undefined;
}

function saveLinks({ taskId, sourceConversationId, conversationId, title, tldr, worktreePath }: SpawnedTask): void {
  const summary = tldr && `Summary: ${tldr}`;
  // The two messages point at each other: the source gets the child's id, and the child gets the
  // source's. Both carry the same task id.
  saveSystemMessage(sourceConversationId, [
    `<spawned_task id="${taskId}" conversationId="${conversationId}">`,
    `Title: ${title}`,
    summary,
    `Target conversation: ${conversationId}`,
    worktreePath && `Worktree: ${worktreePath}`,
    '</spawned_task>',
  ]);
  saveSystemMessage(conversationId, [
    `<spawned_from conversationId="${sourceConversationId}" taskId="${taskId}">`,
    `Source conversation: ${sourceConversationId}`,
    summary,
    '</spawned_from>',
  ]);
}

function saveSystemMessage(conversationId: string, lines: (string | null)[]): void {
  // Drops the lines that are null, so a missing summary or worktree leaves no blank line.
  saveMessage({ id: randomUUID(), conversationId, role: 'system', content: lines.filter(Boolean).join('\n') });
}
