/*
 * Copies the history of a task, up to the end of one finished turn, into a new task. The input is
 * checked first, then the messages in range are read, and a git worktree is made if one was asked
 * for. Only then does a single transaction store the conversation, messages, attachments and
 * event. The worktree lies outside that transaction, so a failed save has to undo it separately.
 */
import { randomUUID } from 'node:crypto';
import type { Conversation, Message } from '#bridge';
import { requiredText, trimmedText, userDataPath } from '#services/base';
import { getConversation, getTaskWorkspace } from '#services/conversations';
import { transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { copyAttachments } from '#services/knowledge';
import { listTurns, notifyTaskChange } from '#services/turns';
import { type AgentWorktree, createAgentWorktreeManager } from '../worktrees/manager';
import { createChildTask } from './child-task';
import { copyMessages, messagesUntil } from './transcript-range';

const MAX_ID_LENGTH = 256;

export interface ForkAtTurnInput {
  sourceConversationId: string;
  turnId: string;
  title?: string;
  /** Default true. */
  includeRagAttachments?: boolean;
  /**
   * Left out or false, the fork gets no worktree, and `worktreePath` and `branch` are null in the
   * result.
   */
  isolateWorktree?: boolean;
}

interface ForkAtTurnResult {
  conversationId: string;
  sourceConversationId: string;
  sourceTurnId: string;
  copiedMessageCount: number;
  copiedAttachmentCount: number;
  worktreePath: string | null;
  branch: string | null;
}

/** A new task whose transcript ends with that turn. It is stored whole or not at all. */
export async function forkTaskAtTurn(input: ForkAtTurnInput): Promise<ForkAtTurnResult> {
  // Both ids are checked before anything is read or created.
  const sourceId = requiredId(input.sourceConversationId, 'sourceConversationId');
  const turnId = requiredId(input.turnId, 'turnId');
  const source = getConversation(sourceId);
  if (!source) throw new Error('fork_task: source task not found');
  // Searching only the source's own turns also refuses a turn id that exists in another task.
  const turn = listTurns(source.id).find(({ id }) => id === turnId);
  if (!turn) throw new Error('fork_task: turn does not belong to the source task');
  // The end time marks where the transcript is cut, so a turn without one can't be forked. Any
  // status other than 'running' will do once that time is set.
  if (turn.status === 'running' || turn.completedAt === null) throw new Error('fork_task: turn must be completed');

  const messages = messagesUntil(source.id, turn.completedAt);
  // The checked `turnId` replaces the raw one from the input. Without isolation `save` is called
  // with no worktree.
  const save = (worktree?: AgentWorktree) =>
    transaction(() => saveFork(source, messages, { ...input, turnId }, worktree));
  // Making a worktree is asynchronous and so happens before the transaction opens, while the save
  // itself is synchronous.
  const fork = input.isolateWorktree ? await inNewWorktree(getTaskWorkspace(source.id), save) : save();
  // Sent only after the save has succeeded, so listeners can already read the fork.
  // `conversationId` names the source, `entityId` the new task.
  notifyTaskChange({ kind: 'fork', conversationId: source.id, entityId: fork.conversationId });
  return fork;
}

function requiredId(value: string, field: string): string {
  // An id of more than 256 characters is passed on as an empty string, so it is refused like a
  // missing one instead of being cut to a different id.
  return requiredText(value?.length > MAX_ID_LENGTH ? '' : value, field);
}

function saveFork(source: Conversation, messages: Message[], input: ForkAtTurnInput, worktree?: AgentWorktree) {
  const { id: sourceConversationId, model } = source;
  const { turnId: sourceTurnId, includeRagAttachments = true } = input;
  // A blank title falls back to the source's title with a suffix. `seedBytes` counts UTF-8 bytes,
  // not characters: 'é' adds 2.
  const conversationId = createChildTask(source, {
    title: trimmedText(input.title) || `${source.title} (fork at turn)`,
    model,
    worktree,
    forkedFromId: sourceConversationId,
    forkedFromTurnId: sourceTurnId,
    seedSourceKind: 'transcript-range',
    seedBlob: {
      sourceConversationId,
      kind: 'transcript-range',
      contentPreview: `Historical fork through turn ${sourceTurnId}`,
      seedBytes: messages.reduce((sum, { content }) => sum + Buffer.byteLength(content), 0),
    },
  });
  // The child has to exist first, since the copies are stored under its id.
  copyMessages(messages, conversationId);
  const copiedAttachmentCount = includeRagAttachments ? copyAttachments(sourceConversationId, conversationId) : 0;

  const copied = { sourceConversationId, sourceTurnId, copiedMessageCount: messages.length, copiedAttachmentCount };
  recordEvent({
    type: 'conversation.forked',
    actorKind: 'model',
    conversationId,
    entityKind: 'conversation',
    entityId: conversationId,
    payload: { ...copied, historical: true },
  });
  return { conversationId, ...copied, worktreePath: worktree?.path ?? null, branch: worktree?.branch ?? null };
}

/** When `work` fails, the worktree is removed again. One that has to stay is named in the error. */
async function inNewWorktree<Result>(baseCwd: string, work: (worktree: AgentWorktree) => Result): Promise<Result> {
  const manager = createAgentWorktreeManager({ baseCwd, workspacesRoot: userDataPath('fork-worktrees') });
  // The random id gives each fork a worktree of its own, even when one turn is forked twice.
  const worktree = await manager.create(randomUUID());
  try {
    // `work` has to be synchronous. A promise returned here without await would reject outside
    // this try, and the worktree would stay behind.
    return work(worktree);
  } catch (error) {
    const { keep, warning } = await manager.finalize(worktree);
    // The worktree is gone, so the caller sees the plain cause.
    if (!keep && !warning) throw error;
    const place = `${worktree.path} (${worktree.branch})`;
    const retained = new Error(`Retained fork resource ${place}: ${warning ?? 'worktree has changes'}`);
    // Keeps both errors: the cause of the failure and the worktree that the user may have to deal
    // with, by path and branch.
    throw new AggregateError([error, retained], `Fork failed: ${error}; worktree cleanup at ${place}: ${retained}`);
  }
}
