// What has been proved about a workspace so far, cut down for the model.

import type { ChangeContract, ProofReceipt } from '#bridge';
import { cutText, errorMessage, idList } from '#services/base';
import { getActiveChangeContract } from '../proof/contract-store';
import { listProofReceipts } from '../proof/receipts';
import { currentDiffHash } from './git-state';
import { VERIFY_CMD_CAP } from './project';

/**
 * This limits the query itself, and the failures and stale-green warnings are derived from the
 * same list, so a receipt outside it affects none of them.
 */
const RECENT_RECEIPTS = 5;

const PROOF_POLICY = {
  mutatingTurnsRequireFreshProof: true,
  skippedCommandsAreGaps: true,
  receiptsAreAppendOnly: true,
  reviewerRequiresEvidencePacket: true,
  waiversRequireReason: true,
};

interface Workspace {
  cwd: string;
  isDirty: boolean;
  verificationCommands: string[];
}

/**
 * Answers a report even when the contract or receipt reads throw. Such a failure becomes a note,
 * and the fields that depend on it fall back to null or an empty list.
 */
export async function buildProofContext(workspace: Workspace, conversationId: string, signal?: AbortSignal) {
  const notes: string[] = [];
  // The read must be synchronous, because the rejection of a returned promise would pass this try
  // uncaught.
  function noting<T>(what: string, read: () => T): T | undefined {
    try {
      return read();
    } catch (error) {
      notes.push(`proof ${what} unavailable: ${errorMessage(error)}`);
    }
  }

  const contract = noting('active contract', () => getActiveChangeContract(conversationId));
  const filter = { conversationId, workspacePath: workspace.cwd, limit: RECENT_RECEIPTS };
  const receipts = noting('receipts', () => listProofReceipts(filter)) ?? [];
  const activeContract = contract ? summarizeContract(contract) : null;
  // The contract's commands come first so that they survive the cap below. A command named by both
  // sources appears once, at its earlier place.
  const recommended = idList([...(activeContract?.verificationCommands ?? []), ...workspace.verificationCommands]);
  return {
    policy: PROOF_POLICY,
    activeContract,
    recentReceipts: receipts.map(summarizeReceipt),
    lastFailedReceipts: lastFailures(receipts).map(summarizeReceipt),
    staleGreenWarnings: workspace.isDirty ? await staleGreenWarnings(receipts, workspace.cwd, signal) : [],
    recommendedVerificationCommands: recommended.slice(0, VERIFY_CMD_CAP),
    notes,
  };
}

/**
 * Gives at most one receipt per command, its newest failure. A later pass does not remove it: a
 * command that failed at 10 and passed at 20 is still listed with the failure of 10.
 */
function lastFailures(receipts: ProofReceipt[]): ProofReceipt[] {
  const commands = [...new Set(receipts.map(({ command }) => command))];
  const failed = receipts.filter(({ status }) => status === 'failed');
  return commands.flatMap((command) => latest(failed.filter((receipt) => receipt.command === command)) ?? []);
}

/**
 * Looks only at the newest passing receipt, whichever command it belongs to, and is called only
 * for a dirty workspace. Without a passing receipt there is nothing to warn about, so no git work
 * is done.
 */
async function staleGreenWarnings(receipts: ProofReceipt[], cwd: string, signal?: AbortSignal): Promise<string[]> {
  const green = latest(receipts.filter(({ status }) => status === 'passed'));
  if (!green) return [];
  if (!green.diffHash) return [`Latest passing proof ${green.id} has no diff hash and workspace is dirty.`];
  const current = await currentDiffHash(cwd, signal);
  // With no current hash the two states cannot be compared, and no warning is given.
  return current && current !== green.diffHash
    ? [`Latest passing proof ${green.id} predates the current dirty diff.`]
    : [];
}

/**
 * Sorts a copy, so the caller's list keeps its order. An empty list gives undefined.
 */
function latest(receipts: ProofReceipt[]): ProofReceipt | undefined {
  return receipts.toSorted((a, b) => b.finishedAt - a.finishedAt)[0];
}

function summarizeContract(contract: ChangeContract) {
  const { id, conversationId, correlationId, status, implicit, waiverReason } = contract;
  return {
    ...{ id, conversationId, correlationId, status, implicit },
    goal: cutText(contract.goal, 500),
    acceptanceCriteria: contract.acceptanceCriteria.slice(0, 8),
    expectedFiles: contract.expectedFiles.slice(0, 12),
    verificationCommands: contract.verificationCommands.slice(0, VERIFY_CMD_CAP),
    requiredReceiptKinds: contract.requiredReceiptKinds.slice(0, 8),
    waiverReason,
  };
}

function summarizeReceipt(receipt: ProofReceipt) {
  const { id, kind, status, command, commandHash, contractId, correlationId } = receipt;
  const { finishedAt, durationMs, exitCode, diffHash, parsedMetrics: metrics } = receipt;
  return {
    ...{ id, kind, status, command, commandHash, contractId, correlationId },
    ...{ finishedAt, durationMs, exitCode, diffHash, metrics },
  };
}
