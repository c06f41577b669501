// Reads tasks, runs, identities and turns as nodes of one graph. A node has at most one parent, so its `parentId`
// is also its edge. Only `readAllNodes` looks at rows outside the tree that it is asked about.

import {
  type Fields,
  type TaskGraphEdge,
  type TaskGraphNode,
  type TaskGraphNodeKind,
  UNTITLED_CONVERSATION,
} from '#bridge';
import { getDb, prepared } from '#services/db';

/** Also the order in which the children of a node are listed. */
export const NODE_KINDS: TaskGraphNodeKind[] = ['conversation', 'agent-run', 'identity', 'turn'];

/** The columns beyond these are the node's metadata. */
type NodeRow = Fields &
  Pick<TaskGraphNode, 'title' | 'status' | 'parentId' | 'createdAt' | 'updatedAt'> & {
    entityId: string;
    /**
     * Null for a run recorded without a task of its own, whose owner is then sought among the runs
     * above it.
     */
    owner: string | null;
  };

/**
 * SQLite hands these columns over as numbers. selectNodes turns them into booleans, and null into
 * false.
 */
const FLAGS = ['pinned', 'archived', 'closed', 'background'];

/**
 * The ids travel as one JSON array in a single bound value, so the SQL text stays the same however
 * many there are.
 */
const TASK_IDS = '(SELECT value FROM json_each(@taskIds))';
const RUN_IDS = '(SELECT value FROM json_each(@runIds))';

/**
 * Each select ends inside its WHERE clause, so that selectNodes can append a condition with AND. A
 * null parent column makes the whole joined parentId null. In a conversation's status the first
 * match wins: a closed task with a running turn reads 'running'. A run with both a parent run and
 * a task hangs under the run, and its isChild keeps to the same rule, or the run would be listed
 * twice. Turns are listed oldest first, the other kinds newest first.
 */
const SOURCES: Record<TaskGraphNodeKind, { select: string; isChild: string; order: string }> = {
  conversation: {
    select: `
      SELECT id AS entityId, coalesce(nullif(title, ''), '${UNTITLED_CONVERSATION}') AS title, id AS owner,
        CASE
          WHEN EXISTS (SELECT 1 FROM conversation_turns WHERE conversation_id = node.id AND status = 'running')
            THEN 'running'
          WHEN closed_at IS NOT NULL THEN 'closed'
          WHEN archived THEN 'archived'
          ELSE 'idle'
        END AS status,
        'conversation:' || forked_from_id AS parentId, created_at AS createdAt, updated_at AS updatedAt,
        model, (SELECT count(*) FROM messages WHERE conversation_id = node.id) AS messageCount,
        worktree_path AS worktreePath, forked_from_message_id AS forkedFromMessageId,
        forked_from_turn_id AS forkedFromTurnId, pinned_at IS NOT NULL AS pinned, archived,
        closed_at IS NOT NULL AS closed, 0 AS unreadCount
      FROM conversations AS node WHERE true`,
    isChild: `forked_from_id IN ${TASK_IDS}`,
    order: 'updated_at DESC, rowid DESC',
  },
  'agent-run': {
    select: `
      SELECT id AS entityId, label AS title, status, parent_conv_id AS owner,
        coalesce('agent-run:' || parent_run_id, 'conversation:' || parent_conv_id) AS parentId,
        started_at AS createdAt, coalesce(finished_at, started_at) AS updatedAt,
        agent_type AS agentType, background, worktree_path AS worktreePath, coalesce(tokens_est, 0) AS tokensEst,
        coalesce(tool_calls, 0) AS toolCalls
      FROM agent_runs WHERE true`,
    // The plus keeps SQLite from walking through all the runs that have no parent run.
    isChild: `(parent_run_id IN ${RUN_IDS} OR (parent_conv_id IN ${TASK_IDS} AND +parent_run_id IS NULL))`,
    order: 'started_at DESC, rowid DESC',
  },
  identity: {
    select: `
      SELECT id AS entityId, label AS title, status, scope_id AS owner, 'conversation:' || scope_id AS parentId,
        created_at AS createdAt, coalesce(revoked_at, created_at) AS updatedAt,
        agent_type AS agentType, scope_kind AS scopeKind, scope_id AS scopeId, tokens_spent AS tokensSpent,
        wall_ms_spent AS wallMsSpent
      FROM agent_identities
      WHERE scope_kind = 'conversation' AND EXISTS (SELECT 1 FROM conversations WHERE id = scope_id)`,
    isChild: `scope_id IN ${TASK_IDS}`,
    order: 'created_at DESC, rowid DESC',
  },
  turn: {
    select: `
      SELECT id AS entityId, kind || ' turn' AS title, status, conversation_id AS owner,
        'conversation:' || conversation_id AS parentId, started_at AS createdAt,
        coalesce(completed_at, updated_at) AS updatedAt,
        kind, correlation_id AS correlationId, active_agent_run_id AS activeAgentRunId,
        recovery_reason AS recoveryReason
      FROM conversation_turns WHERE true`,
    isChild: `conversation_id IN ${TASK_IDS}`,
    order: 'started_at, rowid',
  },
};

/**
 * The nodes come grouped by kind, in the order of `kinds`. A caller that wants one order across
 * kinds has to sort them.
 */
export function readAllNodes(kinds: TaskGraphNodeKind[]): TaskGraphNode[] {
  return kinds.flatMap((kind) => selectNodes(kind, 'true', {}));
}

/**
 * Undefined when the row does not exist or the source's own WHERE excludes it, as for an identity
 * whose conversation is gone.
 */
export function readNode(kind: TaskGraphNodeKind, entityId: string): TaskGraphNode | undefined {
  return selectNodes(kind, 'id = @entityId', { entityId })[0];
}

/**
 * Reads the children of a whole level with at most one query per kind. The result is grouped by
 * kind and not by parent, so a caller finds the parent of a node in its parentId. Identities and
 * turns among the parents contribute nothing, as they have no children.
 */
export function readChildren(parents: TaskGraphNode[]): TaskGraphNode[] {
  const taskIds = entityIds(parents, 'conversation');
  const runIds = entityIds(parents, 'agent-run');
  const values = { taskIds: JSON.stringify(taskIds), runIds: JSON.stringify(runIds) };
  // Every kind can hang under a task, but only runs can hang under a run. Given runs alone, this
  // makes one query; given neither tasks nor runs, none.
  return NODE_KINDS.filter((kind) => taskIds.length > 0 || (kind === 'agent-run' && runIds.length > 0)).flatMap(
    (kind) => selectNodes(kind, SOURCES[kind].isChild, values),
  );
}

export function entityIds(nodes: TaskGraphNode[], kind: TaskGraphNodeKind): string[] {
  return nodes.filter((node) => node.kind === kind).map(({ metadata }) => metadata.entityId);
}

/** The parent need not exist any more. */
export function edgeTo({ id: to, kind, parentId: from }: TaskGraphNode): TaskGraphEdge | undefined {
  if (!from) return undefined;
  // A run's parent can be of two kinds, told apart by the prefix: 'agent-run:outer' gives
  // 'child-run', a conversation gives 'run'.
  if (kind === 'agent-run') return { from, to, relation: from.startsWith('agent-run:') ? 'child-run' : 'run' };
  return { from, to, relation: kind === 'conversation' ? 'fork' : kind };
}

/**
 * The condition becomes part of the SQL, so it must be fixed text from this module. Ids belong in
 * `values`, which are bound.
 */
function selectNodes(kind: TaskGraphNodeKind, condition: string, values: object): TaskGraphNode[] {
  const { select, order } = SOURCES[kind];
  const rows = prepared<object, NodeRow>(getDb(), `${select} AND ${condition} ORDER BY ${order}`).all(values);
  if (rows.length === 0) return [];
  // One finder serves all rows of this read, so siblings share the work, and its memory ends with
  // the read, before forks can change.
  const rootOf = rootFinder();
  return rows.map(({ title, status, owner, parentId, createdAt, updatedAt, ...metadata }) => {
    for (const flag of FLAGS) if (flag in metadata) metadata[flag] = metadata[flag] === 1;
    const id = `${kind}:${metadata.entityId}`;
    // Only a run can lack an owner and still have a parent. With neither, the owner and the root
    // both stay null.
    const ownerConversationId = owner ?? (parentId && inheritedOwner(metadata.entityId));
    const rootConversationId = ownerConversationId && rootOf(ownerConversationId);
    return {
      id,
      kind,
      title,
      status,
      ownerConversationId,
      rootConversationId,
      parentId,
      createdAt,
      updatedAt,
      metadata,
    };
  });
}

/** Finds the task at the top of a fork tree. A task whose lineage loops is its own root. */
function rootFinder(): (taskId: string) => string {
  // The outer SELECT yields a row only if the parent still exists, so a fork of a deleted task
  // becomes a root.
  const sql = 'SELECT id FROM conversations WHERE id = (SELECT forked_from_id FROM conversations WHERE id = ?)';
  const parentOf = prepared<[string], string>(getDb(), sql).pluck();
  const roots = new Map<string, string>();

  function climb(taskId: string): string {
    const seen = new Set<string>();
    // With A forked from C, B from A and C from B, a climb from B passes A and C and meets B
    // again, which ends the loop.
    for (let current = taskId; !seen.has(current); ) {
      seen.add(current);
      const parent = parentOf.get(current);
      if (!parent) return current;
      current = parent;
    }
    // Reached only through a loop. A task that merely hangs below one also gets itself as its
    // root.
    return taskId;
  }

  return (taskId) => {
    const root = roots.get(taskId) ?? climb(taskId);
    roots.set(taskId, root);
    return root;
  };
}

/** The task of the nearest run above this one that has a task. UNION ends a chain that loops. */
function inheritedOwner(runId: string): string | null {
  // Each step moves to the parent run and stops once a row has an owner. For a run 'inner' below
  // 'outer', which belongs to task T, the rows are (null, inner), (null, outer), (T, null), and T
  // is the answer.
  const sql = `
    WITH RECURSIVE chain (owner, parent) AS (
      SELECT NULL, ?
      UNION SELECT parent_conv_id, parent_run_id FROM agent_runs JOIN chain ON id = parent WHERE owner IS NULL
    )
    SELECT owner FROM chain WHERE owner IS NOT NULL`;
  return prepared<[string], string>(getDb(), sql).pluck().get(runId) ?? null;
}
