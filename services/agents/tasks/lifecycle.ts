// Changes and deletes tasks as wholes. A deletion takes two steps: a preview of all that will go, and its token.

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Conversation, TaskDeletePreview, TaskMetadataAction } from '#bridge';
import { perRun } from '#platform';
import { cutText, requiredText, trimmedText } from '#services/base';
import {
  deleteConversationRows,
  forgetConversation,
  getConversation,
  setConversationArchived,
  setConversationClosed,
  setConversationPinned,
  updateConversationTitle,
} from '#services/conversations';
import { transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { notifyTaskChange } from '#services/turns';
import { entityIds, readNode } from '../graph/nodes';
import { collectTaskDescendants } from '../graph/snapshot';

/**
 * Longer titles are cut, not refused.
 */
const MAX_TITLE_LENGTH = 160;
const PREVIEW_LIFE_MS = 60_000;

type Actor = 'user' | 'model';
/**
 * What readTree finds in the database. The three omitted fields belong to a preview, not to the
 * tree.
 */
type TaskTree = Omit<TaskDeletePreview, 'taskId' | 'previewToken' | 'expiresAt'>;

/**
 * Typed as a full Record, so a new action in the bridge type won't compile until it has an entry
 * here. Only `rename` uses the title.
 */
const ACTIONS: Record<TaskMetadataAction, (id: string, title: string) => void> = {
  rename: (id, title) => updateConversationTitle(id, title),
  pin: (id) => setConversationPinned(id, true),
  unpin: (id) => setConversationPinned(id, false),
  archive: (id) => setConversationArchived(id, true),
  restore: (id) => setConversationClosed(id, false),
  close: (id) => setConversationClosed(id, true),
};

/**
 * The one list of valid names, shared by the handler's check, the tool's schema and updateTask.
 */
export const TASK_ACTIONS = Object.keys(ACTIONS);

/**
 * Keyed by token, so one task can have several valid previews at a time.
 */
const previews = perRun(() => new Map<string, TaskDeletePreview>());

/** A `taskId` is the id of a conversation, or of its node. */
export const taskLifecycle = { update: updateTask, previewDelete, delete: deleteTask };

function updateTask(taskId: string, action: TaskMetadataAction, value?: string, actorKind: Actor = 'model') {
  const id = conversationIdOf(taskId);
  if (!getConversation(id)) throw new Error('task not found');
  if (!TASK_ACTIONS.includes(action)) throw new Error('unsupported task action');
  // Trimmed before it is cut, so leading blanks don't use up the 160 characters. A missing value
  // must end up empty here for the next check to catch it.
  const title = cutText(trimmedText(value), MAX_TITLE_LENGTH);
  if (action === 'rename' && !title) throw new Error('rename requires a title');

  ACTIONS[action](id, title);
  // The event holds the title as stored, after the cut, and only for a rename.
  const payload = action === 'rename' ? { action, title } : { action };
  const subject = { conversationId: id, entityId: id };
  recordEvent({ type: 'task.metadata.updated', actorKind, entityKind: 'conversation', ...subject, payload });
  notifyTaskChange({ kind: 'metadata', ...subject });
  // Read again to answer the state after the change. The cast rests on the check for existence
  // above.
  return getConversation(id) as Conversation;
}

function previewDelete(taskId: string): TaskDeletePreview {
  const id = conversationIdOf(taskId);
  const now = Date.now();
  // Expired previews are cleared whenever a new one is made, so no timer is needed. Deleting from
  // a Map while iterating over it is allowed in JavaScript.
  for (const [token, { expiresAt }] of previews()) if (expiresAt < now) previews().delete(token);
  const previewToken = randomUUID();
  // readTree throws for an unknown task, and it runs before the token is stored, so no token is
  // left for a task that isn't there.
  const preview = { taskId: `conversation:${id}`, previewToken, expiresAt: now + PREVIEW_LIFE_MS, ...readTree(id) };
  previews().set(previewToken, preview);
  return preview;
}

/** A token serves one attempt. The answer lists what was deleted, with what has ended since the preview. */
function deleteTask(taskId: string, previewToken: string, actorKind: Actor = 'model') {
  const id = conversationIdOf(taskId);
  const preview = previews().get(previewToken);
  // Removed before any check, so an attempt with the wrong task or with a busy tree uses the token
  // up too.
  previews().delete(previewToken);
  // An unknown token gives undefined, which fails the comparison before `expiresAt` is read. A
  // preview made at 1000 expires at 61000 and still counts at exactly that time.
  if (preview?.taskId !== `conversation:${id}` || preview.expiresAt < Date.now()) {
    throw new Error('delete_task requires a fresh matching preview token');
  }
  // Looks at the activity recorded in the preview. A task that was busy then needs a new preview,
  // even if it has finished since.
  assertIdle(preview);

  const tree = deleteTree(id, preview);
  // Runs after the commit, so a rolled-back deletion forgets nothing. The root comes first in the
  // list, and reversing it leaves the root for last.
  for (const conversationId of tree.conversationIds.toReversed()) {
    try {
      // The rows are already gone, so an error here is logged and the remaining conversations
      // still get their turn.
      forgetConversation(conversationId);
    } catch (error) {
      console.error('[task-lifecycle] clean-up after a deletion failed (continuing):', error);
    }
  }
  recordEvent({
    type: 'task.deleted',
    actorKind,
    severity: 'warning',
    entityKind: 'conversation',
    entityId: id,
    payload: {
      disposition: 'permanent',
      conversationCount: tree.conversationIds.length,
      agentRunCount: tree.agentRunIds.length,
      identityCount: tree.identityIds.length,
      turnCount: tree.turnIds.length,
    },
  });
  // The fresh tree is spread last and replaces the lists of the preview.
  return { deleted: true as const, ...preview, ...tree };
}

function deleteTree(id: string, previewed: TaskTree): TaskTree {
  return transaction((db) => {
    // Read again inside the transaction, so the lists that are checked are the ones that get
    // deleted.
    const tree = readTree(id);
    // Sets make the order irrelevant. Only conversations are compared: a run added since the
    // preview is deleted along, while a new fork stops the deletion.
    if (!isDeepStrictEqual(new Set(tree.conversationIds), new Set(previewed.conversationIds))) {
      throw new Error('task descendants changed after preview; preview again');
    }
    // Catches work that started after the preview.
    assertIdle(tree);
    // No foreign key ties these two tables to the tasks.
    for (const [table, ids] of Object.entries({ agent_runs: tree.agentRunIds, agent_identities: tree.identityIds })) {
      // The ids travel as one JSON parameter, so their number can't reach SQLite's limit on bound
      // variables. The table names come from the literal above, not from input.
      db.prepare(`DELETE FROM ${table} WHERE id IN (SELECT value FROM json_each(?))`).run(JSON.stringify(ids));
    }
    // Descendants go before the conversations they derive from.
    for (const conversationId of tree.conversationIds.toReversed()) deleteConversationRows(conversationId);
    return tree;
  });
}

function readTree(id: string): TaskTree {
  const root = readNode('conversation', id);
  if (!root) throw new Error('task not found');
  // Root first: the reversed loops above depend on it.
  const nodes = [root, ...collectTaskDescendants(root)];
  return {
    conversationIds: entityIds(nodes, 'conversation'),
    agentRunIds: entityIds(nodes, 'agent-run'),
    identityIds: entityIds(nodes, 'identity'),
    turnIds: entityIds(nodes, 'turn'),
    activeNodeIds: nodes.filter(({ status }) => status === 'running').map((node) => node.id),
  };
}

function assertIdle({ activeNodeIds }: TaskTree): void {
  if (activeNodeIds.length > 0)
    throw new Error(`delete_task blocked by active descendants: ${activeNodeIds.join(', ')}`);
}

function conversationIdOf(taskId: string): string {
  // Removes one leading prefix: 'conversation:abc' and 'abc' both become 'abc'.
  return requiredText(taskId, 'taskId').replace(/^conversation:/, '');
}
