import type { TaskEvent } from './common';

export interface ImageFacts {
  mimeType?: string;
  name?: string;
  sizeBytes?: number;
  width?: number;
  height?: number;
}

/** One item of the ordered input of a turn. */
export type InputItem =
  | { type: 'text'; text: string }
  | ({ type: 'image'; imageUrl: string } & ImageFacts)
  | ({ type: 'localImage'; path: string } & ImageFacts);

/** What may be told about an item: never its text, data or path. */
export type InputMetadata = { type: InputItem['type'] } & ImageFacts;

export type TurnKind = 'regular' | 'review' | 'manualCompaction' | 'terminal';
export type SettledStatus = 'completed' | 'cancelled' | 'failed';
type TurnStatus = 'running' | SettledStatus | 'interrupted' | 'recovered';

export interface Turn {
  id: string;
  conversationId: string;
  kind: TurnKind;
  status: TurnStatus;
  correlationId: string | null;
  activeAgentRunId: string | null;
  startedAt: number;
  completedAt: number | null;
  recoveryReason: string | null;
  createdAt: number;
  updatedAt: number;
}

/** A steer joins the running turn at its next model call; a queued follow-up starts a turn of its own afterwards. */
export type DeliveryMode = 'steer' | 'queue';
export type FollowUpActor = 'user' | 'model' | 'system';
export type FollowUpStatus = 'accepted' | 'queued' | 'delivered' | 'rejected' | 'cancelled' | 'recovered' | 'deleted';

export interface FollowUp {
  id: string;
  conversationId: string;
  turnId: string | null;
  expectedTurnId: string | null;
  /** The submitter's key for retries. */
  clientUserMessageId: string | null;
  deliveryMode: DeliveryMode;
  status: FollowUpStatus;
  inputVersion: 1;
  input: InputItem[];
  /** The place in the queue; null for a steer. */
  position: number | null;
  actor: FollowUpActor;
  sourceConversationId: string | null;
  sourceTaskId: string | null;
  /** The sub-agent that a steer is meant for; null for the turn's own model. */
  targetAgentRunId: string | null;
  rejectionReason: RejectionReason | null;
  rejectionMessage: string | null;
  recoveryReason: string | null;
  createdAt: number;
  updatedAt: number;
  deliveredAt: number | null;
  finalizedAt: number | null;
}

export interface FollowUpSubmission {
  conversationId: string;
  deliveryMode: DeliveryMode;
  input: InputItem[];
  /** Required for a steer. */
  expectedTurnId?: string;
  clientUserMessageId?: string;
  actor?: FollowUpActor;
  sourceConversationId?: string;
  sourceTaskId?: string;
  targetAgentRunId?: string;
}

export interface SubmissionResult {
  followUp: FollowUp;
  /** The answer is an earlier follow-up with the same `clientUserMessageId`. */
  duplicate: boolean;
}

export interface FollowUpRef {
  conversationId: string;
  followUpId: string;
}

export interface InterruptRequest {
  conversationId: string;
  expectedTurnId: string;
}

export interface InterruptResult {
  turnId: string;
  status: 'cancelled';
  recoveredFollowUps: number;
  persisted: boolean;
}

export type RejectionReason =
  | 'noActiveTurn'
  | 'turnMismatch'
  | 'nonSteerableTurn'
  | 'turnNotRunning'
  | 'unsupportedInput'
  | 'invalidInput'
  | 'settingsOverride'
  | 'duplicateClientMessage'
  | 'targetNotFound'
  | 'targetNotSteerable'
  | 'staleFollowUp'
  | 'positionConflict';

export interface TurnControlRejection {
  reason: RejectionReason;
  message: string;
  /** The offending key or path, such as "input[2].text". */
  field?: string;
  expectedTurnId?: string;
  activeTurnId?: string;
}

export interface ActiveTurn extends TaskEvent {
  turnId: string;
  kind: TurnKind;
  status: 'running';
  startedAt: number;
}

export interface TurnOutcome {
  turnId: string;
  status: Exclude<TurnStatus, 'running'>;
  completedAt: number | null;
  /** False when the settlement could not be written. */
  persisted: boolean;
}

/** Events and snapshots draw their `revision` from one counter: the higher one is the newer state. */
export interface TurnControlSnapshot extends TaskEvent {
  activeTurn: ActiveTurn | null;
  lastOutcome: TurnOutcome | null;
  /** A turn is stored as running, but nothing runs it. */
  orphaned: boolean;
  /** In every status, oldest first. The images of delivered, cancelled and deleted ones are the empty URL "data:,". */
  followUps: FollowUp[];
  observedAt: number;
  revision: number;
}

export interface TurnStartedEvent extends ActiveTurn {
  occurredAt: number;
  revision: number;
}

export interface TurnSettledEvent extends TaskEvent, TurnOutcome {
  status: SettledStatus;
  completedAt: number;
  occurredAt: number;
  revision: number;
}

/** The reason with which Stop aborts a turn, and so the error of its "chat:send". */
export const USER_INTERRUPT = 'user-interrupt';
