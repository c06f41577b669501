// Remembers failures so that repeated ones show. One row stands for one command on one diff under one contract,
// across turns and tasks; a repeat raises its count.

import { randomUUID } from 'node:crypto';
import type { Fields } from '#bridge';
import { asPositiveInt, errorMessage, sha256Hex } from '#services/base';
import { recordEvent } from '#services/event-log';
import { insertRow, parseObject, selectRows, updateRow } from './rows';

const TABLE = 'failure_ledger';
const MAX_LIST_LIMIT = 500;

export type FailureKind =
  'proof_failed' | 'gate_waived' | 'command_failed' | 'review_invalid' | 'stale_green_attempt' | 'user_reported';

/** How the failure could be reproduced. */
interface ReplaySeed {
  command?: string;
  /**
   * Set only together with `command`, and holds the kind of the failure that was recorded.
   */
  expectedFailureParser?: FailureKind;
  diffHash?: string;
}

interface FailureLinks {
  receiptId?: string;
  contractId?: string;
  conversationId?: string;
  correlationId?: string;
}

interface FailureInput extends FailureLinks {
  kind: FailureKind;
  message: string;
  eventId?: string;
  command?: string;
  diffHash?: string;
  /** These three are derived unless given. */
  id?: string;
  fingerprint?: string;
  replaySeed?: ReplaySeed;
}

/** Save for the message, the count and the later times, it describes the first occurrence. */
export interface FailureLedgerEntry extends FailureInput {
  id: string;
  fingerprint: string;
  replaySeed: ReplaySeed;
  count: number;
  firstSeenAt: number;
  lastSeenAt: number;
  createdAt: number;
  updatedAt: number;
}

interface ProofEventInput extends FailureLinks {
  type: string;
  command?: string;
  diffHash?: string;
  message?: string;
}

interface FailureFilter extends FailureLinks {
  /** An empty list matches nothing. */
  kind?: FailureKind | FailureKind[];
  fingerprint?: string;
  sinceMs?: number;
  untilMs?: number;
  order?: 'asc' | 'desc';
  limit?: number;
}

export function recordFailure(input: FailureInput): FailureLedgerEntry {
  // An empty fingerprint counts as none given, so it is derived too.
  const fingerprint = input.fingerprint || deriveFingerprint(input);
  // The fingerprint decides between a new row and a raised count. `listFailures` puts the row seen
  // last first, and the destructuring leaves `known` undefined when there is none.
  const [known] = listFailures({ fingerprint });
  const entry = known ? bump(known, input.message) : insert(input, fingerprint);
  // These come from the stored entry, not from `input`: a repeat from conversation c2 is still
  // logged under c1 if c1 had the first occurrence.
  const { id: ledgerId, kind, count, conversationId, correlationId } = entry;
  recordEvent({
    type: known ? 'failure_ledger.repeated' : 'failure_ledger.recorded',
    actorKind: 'system',
    payload: { ledgerId, fingerprint, kind, ...(known && { count }), conversationId, correlationId },
  });
  return entry;
}

/** Never throws: the receipt or waiver that it tells of is stored by now, and stands without the ledger. */
export function handleProofEvent(event: ProofEventInput): void {
  try {
    const failure = failureOf(event);
    // Event types that `failureOf` does not map give undefined and leave the ledger alone.
    if (failure) recordFailure(failure);
  } catch (error) {
    console.warn('[failure-ledger] a failure could not be recorded:', errorMessage(error));
  }
}

export function listFailures({ sinceMs, untilMs, order, limit, ...filter }: FailureFilter = {}): FailureLedgerEntry[] {
  const { kind, contractId, conversationId, correlationId, receiptId, fingerprint } = filter;
  // `selectRows` drops an empty list from its conditions, so without this return an empty `kind`
  // would match every kind.
  if (Array.isArray(kind) && kind.length === 0) return [];
  // An `untilMs` of 0 sets no upper bound, and no caller gets more than 500 rows.
  const rows = selectRows(TABLE, {
    where: { kind, contractId, conversationId, correlationId, receiptId, fingerprint },
    time: 'lastSeenAt',
    sinceMs,
    untilMs: untilMs || undefined,
    order,
    limit: Math.min(asPositiveInt(limit) ?? MAX_LIST_LIMIT, MAX_LIST_LIMIT),
  });
  return rows.map(toEntry);
}

function toEntry(row: Fields): FailureLedgerEntry {
  // The seed is stored as JSON text and must be an object again before the row can pass as an
  // entry.
  const entry: Fields = { ...row, replaySeed: parseObject(row.replaySeed) };
  return entry as Fields & FailureLedgerEntry;
}

function failureOf({
  type,
  message,
  receiptId,
  command,
  diffHash,
  ...scope
}: ProofEventInput): FailureInput | undefined {
  switch (type) {
    case 'proof.receipt.failed': {
      // `createProofReceipt` sends no message, so the text names the receipt. On a repeat `bump`
      // stores the new text, while `receiptId` stays that of the first occurrence.
      const text = message ?? `Proof receipt ${receiptId ?? 'unknown'} failed`;
      return { ...scope, kind: 'proof_failed', message: text, receiptId, command, diffHash };
    }
    case 'proof.gate.failed':
      // Command and diff hash are left out on purpose of the key: gate failures for commands a and
      // b under contract k share the fingerprint of `proof_failed||k|` and count as 2.
      return { ...scope, kind: 'proof_failed', message: message ?? 'Proof gate failed: untrusted completion' };
    case 'proof.gate.waived':
      return { ...scope, kind: 'gate_waived', message: message ?? 'Proof gate waived by user' };
  }
}

function insert(input: FailureInput, fingerprint: string): FailureLedgerEntry {
  const { id = randomUUID(), replaySeed = deriveReplaySeed(input) } = input;
  const now = Date.now();
  const times = { firstSeenAt: now, lastSeenAt: now, createdAt: now, updatedAt: now };
  // The derived values follow the spread, since `input` may hold these fields as undefined.
  const entry = { ...input, id, fingerprint, replaySeed, count: 1, ...times };
  insertRow(TABLE, entry);
  return entry;
}

function bump(entry: FailureLedgerEntry, message: string): FailureLedgerEntry {
  // Strictly later than before, even if the clock stands still or runs back: three occurrences at
  // time T end with T + 2. The listing orders by this field.
  const lastSeenAt = Math.max(Date.now(), entry.lastSeenAt + 1);
  // An empty message keeps the one already stored.
  const changes = { count: entry.count + 1, message: message || entry.message, lastSeenAt, updatedAt: lastSeenAt };
  updateRow(TABLE, entry.id, changes);
  return { ...entry, ...changes };
}

function deriveFingerprint({ kind, command, contractId, diffHash }: FailureInput): string {
  // `join` writes an absent part as empty text but keeps its place, as in `proof_failed|npm
  // test||d1` without a contract. Changing the parts or their order would part new failures from
  // their stored rows.
  return sha256Hex([kind, command, contractId, diffHash].join('|'));
}

function deriveReplaySeed({ kind, command, diffHash }: FailureInput): ReplaySeed {
  // Spreading an undefined or empty value adds nothing, so a failure without command and diff gets
  // an empty seed.
  return { ...(command && { command, expectedFailureParser: kind }), ...(diffHash && { diffHash }) };
}
