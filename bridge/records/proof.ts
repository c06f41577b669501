/*
 * Defines change contracts, which state the scope of a change, and proof receipts, which record
 * the commands that verify it. The constant arrays are the source of the types, so the values that
 * exist at run time and those the compiler accepts cannot drift apart. A receipt can name its
 * contract through `contractId`, and both can carry a conversation and a correlation id.
 */
import type { Fields } from './common';

export const CONTRACT_STATUSES = ['active', 'closed', 'waived'] as const;
export const CONTRACT_SOURCES = ['user', 'plan_goal', 'implicit', 'system'] as const;
/**
 * A name added here becomes a required `string[]` field of `ChangeContract` and an optional one of
 * its input and patch: "expectedFiles" gives `expectedFiles: string[]`.
 */
export const CONTRACT_LISTS = [
  'acceptanceCriteria',
  'expectedFiles',
  'nonGoals',
  'verificationCommands',
  'requiredReceiptKinds',
] as const;

type ContractStatus = (typeof CONTRACT_STATUSES)[number];
type ContractSource = (typeof CONTRACT_SOURCES)[number];
export type ContractLists = Record<(typeof CONTRACT_LISTS)[number], string[]>;

/** The agreed scope of a change. Only an active one can change. */
export interface ChangeContract extends ContractLists {
  id: string;
  conversationId: string;
  correlationId?: string;
  status: ContractStatus;
  /** It was inferred, not stated. */
  implicit: boolean;
  source: ContractSource;
  goal: string;
  createdAt: number;
  updatedAt: number;
  closedAt?: number;
  waiverReason?: string;
  waivedBy?: string;
  waivedAt?: number;
}

export interface ChangeContractInput extends Partial<ContractLists> {
  conversationId: string;
  goal: string;
  id?: string;
  correlationId?: string;
  source?: ContractSource;
  implicit?: boolean;
}

/**
 * Has no status or waiver fields, so closing and waiving cannot be expressed as a patch.
 */
export interface ChangeContractPatch extends Partial<ContractLists> {
  goal?: string;
  /** Null clears it. */
  correlationId?: string | null;
}

export interface ChangeContractFilter {
  conversationId?: string;
  correlationId?: string;
  status?: ContractStatus | ContractStatus[];
  limit?: number;
}

export interface ContractWaiver {
  id: string;
  reason: string;
  waivedBy: string;
}

export const RECEIPT_STATUSES = ['passed', 'failed', 'skipped'] as const;
export const RECEIPT_AUTHORS = ['agent', 'system', 'user', 'ci'] as const;

export type ReceiptStatus = (typeof RECEIPT_STATUSES)[number];

/** The lasting record of one verification command. Hashes and byte counts describe the output before redaction. */
export interface ProofReceipt {
  id: string;
  kind: string;
  status: ReceiptStatus;
  conversationId?: string;
  correlationId?: string;
  contractId?: string;
  toolCallId?: string;
  workspacePath: string;
  cwd: string;
  gitHead?: string;
  gitDirty: boolean;
  diffHash?: string;
  command: string;
  commandHash: string;
  startedAt: number;
  finishedAt: number;
  durationMs: number;
  /**
   * May be absent, which must not be read as 0.
   */
  exitCode?: number;
  timedOut: boolean;
  stdoutHash: string;
  stderrHash: string;
  /**
   * Can be redacted or cut short, so its hash and length need not match `stdoutHash` and
   * `stdoutBytes`.
   */
  stdoutPreview: string;
  stderrPreview: string;
  stdoutTruncated: boolean;
  stderrTruncated: boolean;
  stdoutBytes: number;
  stderrBytes: number;
  parsedMetrics: Fields;
  createdBy: (typeof RECEIPT_AUTHORS)[number];
  createdAt: number;
}
