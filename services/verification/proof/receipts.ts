// Receipts are only ever added: the database refuses to change or delete one. So output is redacted before it is kept.

import { randomUUID } from 'node:crypto';
import { type Fields, type ProofReceipt, RECEIPT_AUTHORS, RECEIPT_STATUSES, type ReceiptStatus } from '#bridge';
import { asPositiveInt, redactSecrets, requiredText, sha256Hex } from '#services/base';
import { transaction } from '#services/db';
import { recordEvent } from '#services/event-log';
import { handleProofEvent } from './failure-ledger';
import { insertRow, parseObject, selectRows } from './rows';

/**
 * Bytes, not characters, for each stream. A raw stream above this size also gets an artifact.
 */
const PREVIEW_BYTE_CAP = 4096;
const ARTIFACT_BYTE_CAP = 256 * 1024;
const DEFAULT_LIST_LIMIT = 100;
const MAX_LIST_LIMIT = 500;

type Stream = 'stdout' | 'stderr';
/**
 * Computed in `createProofReceipt`, so a caller cannot pass them in.
 */
type Derived = 'commandHash' | `${Stream}${'Hash' | 'Preview' | 'Truncated' | 'Bytes'}` | 'createdAt';
type Defaulted = 'id' | 'gitDirty' | 'durationMs' | 'timedOut' | 'parsedMetrics';

/**
 * Takes the computed fields out of a receipt, puts the defaulted ones back as optional, and adds
 * the raw text of both streams.
 */
export type ProofReceiptInput = Omit<ProofReceipt, Derived | Defaulted> &
  Partial<Pick<ProofReceipt, Defaulted> & Record<Stream, string>>;

/** All that is given must hold. An empty list or text demands nothing. */
interface ProofReceiptFilter {
  conversationId?: string;
  correlationId?: string;
  contractId?: string;
  toolCallId?: string;
  workspacePath?: string;
  kind?: string | string[];
  status?: ReceiptStatus | ReceiptStatus[];
  sinceMs?: number;
  untilMs?: number;
  order?: 'asc' | 'desc';
  limit?: number;
}

/**
 * The raw streams are split from `input` here so that the spread below cannot carry them into the
 * stored row.
 */
export function createProofReceipt({ stdout = '', stderr = '', ...input }: ProofReceiptInput): ProofReceipt {
  validate(input);
  const [out, err] = [boundedPreview(stdout, PREVIEW_BYTE_CAP), boundedPreview(stderr, PREVIEW_BYTE_CAP)];
  // Hashes and byte counts describe the raw output, while the previews hold redacted text. A
  // missing duration is the rounded difference of the two times, such as 25 - 10 = 15, and 0 if
  // the finish lies before the start.
  const receipt: ProofReceipt = {
    ...input,
    id: input.id ?? `prf_${randomUUID()}`,
    gitDirty: input.gitDirty ?? false,
    commandHash: sha256Hex(input.command),
    durationMs: input.durationMs ?? Math.max(0, Math.round(input.finishedAt - input.startedAt)),
    timedOut: input.timedOut ?? false,
    stdoutHash: sha256Hex(stdout),
    stderrHash: sha256Hex(stderr),
    stdoutPreview: out.text,
    stderrPreview: err.text,
    stdoutTruncated: out.truncated,
    stderrTruncated: err.truncated,
    stdoutBytes: out.byteCount,
    stderrBytes: err.byteCount,
    parsedMetrics: input.parsedMetrics ?? {},
    createdAt: Date.now(),
  };
  const artifacts = [...artifactOf(receipt, 'stdout', stdout), ...artifactOf(receipt, 'stderr', stderr)];
  // The receipt and its artifacts are stored together or not at all, since a stored receipt could
  // not be corrected later.
  transaction(() => {
    insertRow('proof_receipts', receipt);
    for (const artifact of artifacts) insertRow('proof_receipt_artifacts', artifact);
  });

  // Runs after the transaction, so a receipt that was rolled back leaves no event.
  recordReceiptEvent(receipt, artifacts.length);
  if (receipt.status === 'failed') {
    const { id: receiptId, contractId, conversationId, correlationId, command, diffHash } = receipt;
    const type = 'proof.receipt.failed';
    // The ledger comes last and catches its own errors, so a failed receipt is returned even if
    // the ledger cannot be written.
    handleProofEvent({ type, receiptId, contractId, conversationId, correlationId, command, diffHash });
  }
  return receipt;
}

/**
 * The time bounds apply to `createdAt`, not to when the command ran. Without a usable limit 100
 * receipts come back, and never more than 500.
 */
export function listProofReceipts({
  sinceMs,
  untilMs,
  order,
  limit,
  ...filter
}: ProofReceiptFilter = {}): ProofReceipt[] {
  const { conversationId, correlationId, contractId, toolCallId, workspacePath, kind, status } = filter;
  const rows = selectRows('proof_receipts', {
    where: { conversationId, correlationId, contractId, toolCallId, workspacePath, kind, status },
    time: 'createdAt',
    sinceMs,
    untilMs,
    order,
    limit: Math.min(asPositiveInt(limit) ?? DEFAULT_LIST_LIMIT, MAX_LIST_LIMIT),
  });
  return rows.map(toReceipt);
}

/**
 * Checks run in order and the first bad field throws, before anything is hashed or stored.
 */
function validate({ kind, status, workspacePath, cwd, command, startedAt, finishedAt, createdBy }: ProofReceiptInput) {
  const refusal = (reason: string) => new Error(`createProofReceipt: ${reason}`);
  requiredText(kind, 'createProofReceipt: kind');
  if (!RECEIPT_STATUSES.includes(status)) throw refusal(`invalid status ${JSON.stringify(status)}`);
  requiredText(workspacePath, 'createProofReceipt: workspacePath');
  requiredText(cwd, 'createProofReceipt: cwd');
  requiredText(command, 'createProofReceipt: command');
  // `Number.isFinite` also refuses NaN, infinities and values that are not numbers.
  if (![startedAt, finishedAt].every(Number.isFinite)) throw refusal('startedAt and finishedAt are required');
  if (!RECEIPT_AUTHORS.includes(createdBy)) throw refusal(`invalid createdBy ${JSON.stringify(createdBy)}`);
}

/** The redacted text, cut at a whole character. `byteCount` is that of the raw text. */
function boundedPreview(raw: string, capBytes: number) {
  // Redaction must come before the cut: a secret split at the cap might no longer be recognised.
  const redacted = redactSecrets(raw);
  // `encodeInto` stops before a character that does not fit whole. `read` counts UTF-16 units, the
  // same unit `slice` uses, so 4096 bytes hold 1365 characters of three bytes each.
  const { read } = new TextEncoder().encodeInto(redacted, new Uint8Array(capBytes));
  // `truncated` is judged on the redacted text: 5006 raw bytes that shrink to a few words are not
  // truncated.
  return { text: redacted.slice(0, read), byteCount: Buffer.byteLength(raw), truncated: read < redacted.length };
}

/** The larger copy of a stream that does not fit its preview, if this is one. */
function artifactOf(receipt: ProofReceipt, stream: Stream, raw: string) {
  // The raw size decides, not the truncated flag, so a stream can have an artifact although its
  // redacted preview is complete.
  if (receipt[`${stream}Bytes`] <= PREVIEW_BYTE_CAP) return [];
  // Starts again from the raw text, since the preview may already be cut. The hash below is the
  // receipt's own, taken over the whole raw stream.
  const { text: contentPreview, truncated: contentTruncated, byteCount } = boundedPreview(raw, ARTIFACT_BYTE_CAP);
  const { id: receiptId, createdAt } = receipt;
  const hash = receipt[`${stream}Hash`];
  return [
    { id: `prfa_${randomUUID()}`, receiptId, stream, byteCount, hash, contentPreview, contentTruncated, createdAt },
  ];
}

/** The event holds hashes and counts, never the command or its output. */
function recordReceiptEvent(receipt: ProofReceipt, artifactCount: number): void {
  // Fields are picked by name, so one added to receipts stays out of the event log until it is
  // listed here.
  const { id, kind, status, contractId, commandHash, diffHash, exitCode, timedOut, durationMs } = receipt;
  const { stdoutHash, stderrHash, stdoutBytes, stderrBytes, stdoutTruncated, stderrTruncated } = receipt;
  const run = { id, kind, status, contractId, commandHash, diffHash, exitCode, timedOut, durationMs };
  const output = { stdoutHash, stderrHash, stdoutBytes, stderrBytes, stdoutTruncated, stderrTruncated };
  // A receipt made by `ci` is logged with the actor kind `system`; other authors keep their name
  // as the kind.
  recordEvent({
    type: status === 'failed' ? 'proof.receipt.failed' : 'proof.receipt.created',
    severity: status === 'failed' ? 'error' : 'info',
    conversationId: receipt.conversationId,
    workspacePath: receipt.workspacePath,
    toolCallId: receipt.toolCallId,
    correlationId: receipt.correlationId,
    actorKind: receipt.createdBy === 'ci' ? 'system' : receipt.createdBy,
    entityKind: 'proof_receipt',
    entityId: id,
    payload: { ...run, ...output, artifactCount },
    redaction: 'metadata',
  });
}

/**
 * Undoes what storing did to flags and metrics. A new boolean or object field needs its own line
 * here, or it reaches callers as a number or as JSON text.
 */
function toReceipt(row: Fields): ProofReceipt {
  return {
    ...row,
    gitDirty: row.gitDirty === 1,
    timedOut: row.timedOut === 1,
    stdoutTruncated: row.stdoutTruncated === 1,
    stderrTruncated: row.stderrTruncated === 1,
    parsedMetrics: parseObject(row.parsedMetrics),
  } as ProofReceipt;
}
