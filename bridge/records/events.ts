import type { Fields } from './common';

/** The whole vocabulary of the event log: a new kind of event is added here, and needs no change of the schema. */
export const EVENT_TYPES = [
  'tool.call.started',
  'tool.call.approved',
  'tool.call.denied',
  'tool.call.completed',
  'tool.call.failed',
  'agent.stage.started',
  'agent.stage.completed',
  'agent.stage.failed',
  'model.request.started',
  'model.request.completed',
  'model.request.failed',
  'chat.cancelled',
  'chat.error',
  'turn.followup.accepted',
  'turn.followup.queued',
  'turn.followup.edited',
  'turn.followup.reordered',
  'turn.followup.delivered',
  'turn.followup.rejected',
  'turn.followup.deleted',
  'turn.followup.recovered',
  'turn.interrupted',
  'turn.recovered',
  'task.metadata.updated',
  'task.deleted',
  'chat.chapter.marked',
  'chat.compressed',
  'workspace.changed',
  'worktree.created',
  'worktree.removed',
  'automation.started',
  'automation.completed',
  'automation.failed',
  'loop.wakeup.scheduled',
  'loop.wakeup.fired',
  'loop.iteration',
  'loop.iteration.error',
  'security.decision',
  'permission.policy.created',
  'permission.policy.updated',
  'permission.policy.deleted',
  'settings.updated',
  'mcp.session.status',
  'mcp.elicitation',
  'mcp.resource.changed',
  'project.created',
  'project.archived',
  'project.pinned',
  'project.deleted',
  'rag.collection.created',
  'rag.collection.updated',
  'rag.collection.deleted',
  'rag.model.download.started',
  'rag.model.download.completed',
  'rag.model.download.failed',
  'rag.ingest.started',
  'rag.ingest.completed',
  'rag.ingest.failed',
  'rag.query.completed',
  'rag.query.failed',
  'rag.rerank.completed',
  'persistence.checkpoint',
  'persistence.integrity',
  'persistence.backup',
  'persistence.recovery',
  'conversation.forked',
  'conversation.seed.attached',
  'conversation.seed.truncated',
  'proof.receipt.created',
  'proof.receipt.failed',
  'proof.gate.passed',
  'proof.gate.failed',
  'proof.gate.waived',
  'failure_ledger.recorded',
  'failure_ledger.repeated',
  'world_model.verdict',
  'world_model.repair',
  'world_model.downgrade',
  'world_model.followthrough',
] as const;

export const EVENT_SEVERITIES = ['info', 'warning', 'error'] as const;

export type EventType = (typeof EVENT_TYPES)[number];
export type EventSeverity = (typeof EVENT_SEVERITIES)[number];

/** What a payload holds: only metadata, also bounded previews of content, or less than its writer gave. */
export type RedactionLevel = 'metadata' | 'preview' | 'redacted';

/** The ids that a timeline can be asked for. */
interface TimelineScope {
  conversationId?: string;
  projectId?: string;
  workspacePath?: string;
  automationId?: string;
  /** The turn or job that the event belongs to. */
  correlationId?: string;
}

interface EventLinks extends TimelineScope {
  toolCallId?: string;
  parentEventId?: string;
  actorId?: string;
  /** The kind of the thing acted on, such as "change_contract". */
  entityKind?: string;
  entityId?: string;
}

export interface EventRecord extends EventLinks {
  id: string;
  type: EventType;
  createdAt: number;
  severity: EventSeverity;
  /** "user", "system", "model", "agent" or "tool". */
  actorKind: string;
  payload: Fields;
  redaction: RedactionLevel;
}

export type EventInput = { [Link in keyof EventLinks]?: string | null } & {
  type: EventType;
  actorKind: string;
  severity?: EventSeverity;
  /** Ids, kinds, counts and bounded previews: never message text, setting values or tool arguments. */
  payload?: unknown;
  redaction?: RedactionLevel;
};

/** All that is given must hold. An empty list or text demands nothing. */
export interface EventFilter extends TimelineScope {
  type?: EventType | readonly EventType[];
  severity?: EventSeverity | readonly EventSeverity[];
  toolCallId?: string;
  /** Both bounds are inclusive. */
  sinceMs?: number;
  untilMs?: number;
  /** Newest first unless "asc". */
  order?: 'asc' | 'desc';
  /** 200 unless given, and never more than 1000. */
  limit?: number;
}

/** At least one id is required. */
export interface TimelineFilter extends TimelineScope {
  /** 500 unless given. */
  limit?: number;
}
