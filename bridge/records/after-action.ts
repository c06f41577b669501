import type { Fields } from './common';
import type { EventSeverity, EventType } from './events';
import type { ChangeContract, ProofReceipt } from './proof';
import type { ToolCallRecord } from './tools';

/** What happened in one task, and why it may have looked stalled. It covers the latest 1000 events and 500 calls. */
export interface AfterActionReport {
  conversationId: string;
  title: string | null;
  model: string;
  generatedAt: number;
  createdAt: number;
  updatedAt: number;
  counts: AfterActionCounts;
  latestUserPrompt?: string;
  latestAssistantText?: string;
  /** Never empty. */
  causes: AfterActionCause[];
  /** Oldest first. */
  timeline: AfterActionTimelineItem[];
  /** Newest first. */
  recentTools: AfterActionToolItem[];
  proof: AfterActionProof;
  worldModel: WorldModelTally;
}

export interface AfterActionCounts {
  messages: number;
  userPrompts: number;
  assistantTurns: number;
  emptyAssistantTurns: number;
  toolRequestTurns: number;
  toolResults: number;
  events: number;
  toolCalls: number;
  toolErrors: number;
  toolDenied: number;
  chatErrors: number;
  modelRequestsStarted: number;
  modelRequestsCompleted: number;
  modelRequestsFailed: number;
  approvals: number;
}

export interface AfterActionCause {
  severity: EventSeverity;
  title: string;
  detail: string;
}

export interface AfterActionTimelineItem {
  id: string;
  at: number;
  type: EventType;
  severity: EventSeverity;
  summary: string;
  correlationId?: string;
}

export interface AfterActionToolItem
  extends Pick<ToolCallRecord, 'id' | 'name' | 'status' | 'startedAt' | 'durationMs'> {
  argsPreview: string;
  resultPreview?: string;
  errorPreview?: string;
}

export interface AfterActionProof {
  activeContracts: ChangeContract[];
  gatePassed: number;
  gateFailed: number;
  gateWaived: number;
  latestFailureReason?: string;
  /** Newest first, like the two lists of commands. */
  receipts: ProofReceiptItem[];
  failedCommands: string[];
  skippedCommands: string[];
  reviewerCheckedModes: string[];
}

export interface ProofReceiptItem
  extends Pick<
    ProofReceipt,
    'id' | 'kind' | 'status' | 'command' | 'finishedAt' | 'durationMs' | 'exitCode' | 'contractId'
  > {
  metrics: Fields;
}

export interface WorldModelTally {
  verdicts: number;
  repairs: number;
  downgrades: number;
  followThroughContinues: number;
  followThroughExhausted: number;
  /** These two describe the latest check alone. */
  goalsMet: number;
  goalsUnmet: number;
}

/** Advice about the verification set-up. It is not stored, and its id is new with every request. */
export interface HarnessRecommendation {
  id: string;
  kind:
    | 'missing_verification'
    | 'repeated_skip'
    | 'noisy_command'
    | 'reviewer_blindspot'
    | 'frequent_waiver'
    | 'stale_green';
  title: string;
  description: string;
  severity: 'warning' | 'info';
  evidence: { type: 'ledger' | 'receipt'; id: string }[];
  suggestion: string;
}
