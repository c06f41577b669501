import type { Fields } from './common';

export type TaskGraphNodeKind = 'conversation' | 'agent-run' | 'identity' | 'turn';

export interface TaskGraphNode {
  /** The kind, a colon and the entity's own id. */
  id: string;
  kind: TaskGraphNodeKind;
  title: string;
  /** Of a conversation: "running", "closed", "archived" or "idle". */
  status: string;
  ownerConversationId: string | null;
  rootConversationId: string | null;
  parentId: string | null;
  createdAt: number;
  updatedAt: number;
  /** Only a conversation has `pinned` and `unreadCount`. */
  metadata: Fields & { entityId: string; pinned?: boolean; unreadCount?: number };
}

export interface TaskGraphEdge {
  from: string;
  to: string;
  relation: 'fork' | 'run' | 'child-run' | 'identity' | 'turn';
}

export interface TaskGraphQuery {
  rootConversationId?: string;
  includeKinds?: TaskGraphNodeKind[];
  cursor?: string;
  limit?: number;
}

export interface TaskGraphPage {
  /** The most recently updated first. */
  nodes: TaskGraphNode[];
  edges: TaskGraphEdge[];
  nextCursor: string | null;
  /** How many nodes the query finds, on this page and the later ones. */
  total: number;
}

export interface TaskSnapshot {
  taskId: string;
  /** Changes whenever the node or one of the listed descendants does. */
  cursor: string;
  node: TaskGraphNode;
  descendants: TaskGraphNode[];
  childCount: number;
}

export interface TaskWaitTarget {
  taskId: string;
  /** The cursor of a snapshot that the caller has seen. */
  afterCursor?: string | null;
}

export interface TaskWaitResult {
  reason: 'changed' | 'cancelled' | 'timeout';
  tasks: TaskSnapshot[];
  changedTaskIds: string[];
}

export type TaskMetadataAction = 'rename' | 'pin' | 'unpin' | 'archive' | 'restore' | 'close';

/** All that the deletion of a task would take with it. */
export interface TaskDeletePreview {
  /** The id of the task's node. */
  taskId: string;
  /** Good for one deletion. */
  previewToken: string;
  expiresAt: number;
  conversationIds: string[];
  agentRunIds: string[];
  identityIds: string[];
  turnIds: string[];
  /** What still runs, and so blocks the deletion. */
  activeNodeIds: string[];
}

/** A task that a model has started beside its own. */
export interface SpawnedTask {
  taskId: string;
  sourceConversationId: string;
  conversationId: string;
  title: string;
  tldr: string | null;
  worktreePath: string | null;
  branch: string | null;
}

export interface SpawnTaskInput {
  sourceConversationId: string;
  title: string;
  prompt: string;
  /** A summary in one line. */
  tldr?: string | null;
  /** The repository to make a worktree of; empty for none. Default: the source's folder, if it has a commit. */
  cwd?: string;
  /** Default: the source's. */
  model?: string | null;
}

export interface SpawnTaskResult extends SpawnedTask {
  prompt: string;
}
