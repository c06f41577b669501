// Turns patterns in the failure ledger and the receipts into advice. A failure counts once, however often it repeated.

import { randomUUID } from 'node:crypto';
import { type HarnessRecommendation, harnessRecs, type ProofReceipt } from '#bridge';
import { handle, idList, trimmedText } from '#services/base';
import { type FailureKind, type FailureLedgerEntry, listFailures } from '../proof/failure-ledger';
import { listProofReceipts } from '../proof/receipts';

/**
 * The 100 ledger entries are shared by the four failure kinds, because they are read once and
 * split afterwards. These limits also bound the counts that the descriptions give.
 */
const READ = { failures: 100, receipts: 50 };
const REPEATED_THRESHOLD = 3;
const WAIVER_THRESHOLD = 2;
/**
 * A receipt is noisy when either stream exceeds its own limit: 4096 bytes on stderr are accepted,
 * 4097 are not. It takes two such receipts to give advice.
 */
const NOISY = { stdoutBytes: 16_384, stderrBytes: 4096, receipts: 2 };
const EVIDENCE_CAP = 5;

/**
 * A rule returns undefined while its pattern is too rare, and the id is added only to advice that
 * is kept.
 */
type Advice = Omit<HarnessRecommendation, 'id'> | undefined;

export function registerHarnessRecsHandlers(): void {
  // The id is optional for the caller. Without one the request covers all tasks.
  handle(harnessRecs.list, (conversationId?) => generateRecommendations(trimmedText(conversationId)));
}

/** With an empty id, across all tasks. */
function generateRecommendations(conversationId: string): HarnessRecommendation[] {
  const failures = listFailures({ conversationId, limit: READ.failures });
  // Splits the single ledger read by kind, so that the rules work on the same snapshot.
  const ofKind = (wanted: FailureKind) => failures.filter(({ kind }) => kind === wanted);
  // The result follows the order of this array. Skipped receipts are read separately, so receipts
  // of another status do not use up their limit. Ids are new on each request and cannot be used to
  // recognise advice seen earlier.
  return [
    missingVerification(ofKind('proof_failed')),
    repeatedSkip(listProofReceipts({ conversationId, status: 'skipped', limit: READ.receipts })),
    noisyCommand(listProofReceipts({ conversationId, limit: READ.receipts })),
    reviewerBlindspot(ofKind('review_invalid')),
    frequentWaiver(ofKind('gate_waived')),
    staleGreen(ofKind('stale_green_attempt')),
  ].flatMap((advice) => (advice ? { id: randomUUID(), ...advice } : []));
}

function missingVerification(failures: FailureLedgerEntry[]): Advice {
  // Two failures give nothing, three give advice. A proof failure may carry no command, which is
  // why the text below can fall back to 'unknown'.
  if (failures.length < REPEATED_THRESHOLD) return undefined;
  return {
    kind: 'missing_verification',
    title: 'Repeated proof failures without passing verification',
    description: `${failures.length} proof failures for commands including ${firstOf(commandsOf(failures)) || 'unknown'}. Consider adjusting the change contract to include verification commands that pass, or review the failure root cause.`,
    severity: 'warning',
    evidence: evidence('ledger', failures),
    suggestion: 'Update verification commands in the change contract or fix the underlying failures.',
  };
}

function repeatedSkip(skipped: ProofReceipt[]): Advice {
  if (skipped.length < REPEATED_THRESHOLD) return undefined;
  // Three skips of the same command give '3 skipped verification commands across 1 distinct
  // commands': the first figure counts receipts, the second counts names.
  const commands = commandsOf(skipped);
  return {
    kind: 'repeated_skip',
    title: 'Commands repeatedly skipped during verification',
    description: `${skipped.length} skipped verification commands across ${commands.length} distinct commands. Skipped commands: ${firstOf(commands)}. Consider removing unavailable commands from the contract or installing the required tooling.`,
    severity: 'warning',
    evidence: evidence('receipt', skipped),
    suggestion: 'Remove or replace unavailable commands in the change contract.',
  };
}

function noisyCommand(receipts: ProofReceipt[]): Advice {
  // The status is not looked at, so the output of a passing command counts as much as that of a
  // failing one.
  const noisy = receipts.filter(
    ({ stdoutBytes, stderrBytes }) => stdoutBytes > NOISY.stdoutBytes || stderrBytes > NOISY.stderrBytes,
  );
  if (noisy.length < NOISY.receipts) return undefined;
  const commands = commandsOf(noisy);
  return {
    kind: 'noisy_command',
    title: 'Large command output could benefit from Snip filters',
    description: `${noisy.length} receipts with large output detected for: ${firstOf(commands)}. Adding a Snip filter can reduce context pressure without losing the raw audit trail.`,
    severity: 'info',
    evidence: evidence('receipt', noisy),
    suggestion: `Create a snip filter YAML for: ${firstOf(commands, 2)}`,
  };
}

function reviewerBlindspot(reviews: FailureLedgerEntry[]): Advice {
  if (reviews.length < REPEATED_THRESHOLD) return undefined;
  return {
    kind: 'reviewer_blindspot',
    title: 'Reviewer validation repeatedly failed',
    description: `${reviews.length} reviewer outputs failed validation (missing checked failure modes or evidence references). Reviewer prompt may need adjustment or the model may not be following the output contract.`,
    severity: 'warning',
    evidence: evidence('ledger', reviews),
    suggestion: 'Review and tighten the reviewer system prompt or switch the reviewer model.',
  };
}

/**
 * Unlike the other ledger rules, this one counts per contract. Waivers for k1, k2 and k1 yield 'k1
 * (2×)', while k1 and k2 waived once each yield nothing.
 */
function frequentWaiver(waivers: FailureLedgerEntry[]): Advice {
  const ids = waivers.map(({ contractId }) => contractId);
  const contracts = idList(ids).flatMap((id) => {
    const count = ids.filter((other) => other === id).length;
    return count >= WAIVER_THRESHOLD ? `${id} (${count}×)` : [];
  });
  if (contracts.length === 0) return undefined;
  // The total and the evidence take in all waivers that were read, including those of contracts
  // waived only once.
  return {
    kind: 'frequent_waiver',
    title: 'Frequent proof gate waivers',
    description: `${waivers.length} total waivers, with contract(s) ${firstOf(contracts)} waived multiple times. Consider making verification requirements less aggressive for these contracts, or adding explicit acceptance criteria.`,
    severity: 'info',
    evidence: evidence('ledger', waivers),
    suggestion: 'Adjust contract acceptance criteria or set explicit verification-optional mode.',
  };
}

function staleGreen(attempts: FailureLedgerEntry[]): Advice {
  if (attempts.length < REPEATED_THRESHOLD) return undefined;
  return {
    kind: 'stale_green',
    title: 'Stale green: proof receipts predate recent mutations',
    description: `${attempts.length} stale-green warnings — passing receipts are older than the latest code changes. Agents are working against unverified code. Set up auto-verify triggers or pre-commit hooks.`,
    severity: 'warning',
    evidence: evidence('ledger', attempts),
    suggestion: 'Enable pre-commit hooks from scripts/hooks/ or add verify:proof to CI pre-push.',
  };
}

function commandsOf(records: { command?: string }[]): string[] {
  // Records may lack a command, and several may share one. The callers rely on getting distinct
  // names back.
  return idList(records.map(({ command }) => command));
}

/**
 * Keeps the texts short. A caller that also states a total must take it from the full list, as
 * repeatedSkip does.
 */
function firstOf(names: string[], count = 3): string {
  return names.slice(0, count).join(', ');
}

function evidence(type: 'ledger' | 'receipt', records: { id: string }[]): HarnessRecommendation['evidence'] {
  // The evidence is a sample: with eight records the description says 8, but only the first five
  // are linked.
  return records.slice(0, EVIDENCE_CAP).map(({ id }) => ({ type, id }));
}
