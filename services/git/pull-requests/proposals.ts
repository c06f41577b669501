// A patch that is proposed for one commit of a pull request reaches the workspace only when it is accepted.

import { isAbsolute, relative, resolve, win32 } from 'node:path';
import type { PrPatchProposal } from '#bridge';
import type { ToolCallContext } from '#services/base';
import { executeApplyPatch, parsePatch } from '#services/tools';
import { requireCommitId } from '../github/names';
import { loadPullRequestContext, StalePullRequestError } from './context';
import {
  createPrPatchProposal,
  getPendingProposal,
  type NewProposal,
  setPrPatchStatus,
  updatePrPatchProposal,
} from './proposal-store';

interface PatchArgs {
  patch: string;
  rationale?: string;
}

type ProposalId = { proposalId: string };

const FAILURE_PREFIX = 'Error: ';

export async function proposePrPatch(
  args: PatchArgs & Pick<NewProposal, 'fullName' | 'prNumber' | 'headSha'>,
  { conversationId, workspacePath, signal }: ToolCallContext,
): Promise<PrPatchProposal> {
  if (!conversationId) throw new Error('patch proposals require an active conversation');
  requireCommitId(args.headSha);
  const proposal = { ...args, conversationId, rationale: args.rationale ?? null };
  await assertFresh(proposal, signal);
  validatePrPatchPaths(args.patch, workspacePath);
  return createPrPatchProposal(proposal);
}

export async function editPrPatch(
  { proposalId, patch, rationale }: ProposalId & PatchArgs,
  { workspacePath, signal }: ToolCallContext,
): Promise<PrPatchProposal> {
  await assertFresh(getPendingProposal(proposalId), signal);
  validatePrPatchPaths(patch, workspacePath);
  return updatePrPatchProposal(proposalId, patch, rationale ?? null);
}

export async function acceptPrPatch({ proposalId }: ProposalId, { workspacePath, signal }: ToolCallContext) {
  if (!workspacePath) throw new Error('patch acceptance requires an active workspace');
  await assertFresh(getPendingProposal(proposalId), signal).catch((error) => {
    if (error instanceof StalePullRequestError) setPrPatchStatus(proposalId, 'conflict', error.message);
    throw error;
  });
  // It may have been decided while GitHub was asked. From here on nothing else runs in between.
  const { patch } = getPendingProposal(proposalId);
  validatePrPatchPaths(patch, workspacePath);
  // A patch that fails takes back what it wrote.
  const { result } = executeApplyPatch({ patch }, workspacePath);
  if (result.startsWith(FAILURE_PREFIX)) {
    setPrPatchStatus(proposalId, 'error', result);
    throw new Error(`patch application rolled back: ${result.slice(FAILURE_PREFIX.length)}`);
  }
  return { proposal: setPrPatchStatus(proposalId, 'accepted', result), applied: result };
}

export function rejectPrPatch({ proposalId }: ProposalId): PrPatchProposal {
  return setPrPatchStatus(proposalId, 'rejected', 'Rejected without workspace changes');
}

function assertFresh({ conversationId, fullName, prNumber, headSha }: NewProposal, signal?: AbortSignal) {
  return loadPullRequestContext({ conversationId, fullName, number: prNumber, expectedHeadSha: headSha, signal });
}

/** Tells the model early what could never be applied. Links are looked at when it is. */
function validatePrPatchPaths(patch: string, workspacePath = process.cwd()): void {
  for (const { path } of parsePatch(patch)) {
    // Windows' rule covers the POSIX form too.
    if (win32.isAbsolute(path)) throw new Error(`patch path must be relative: ${path}`);
    const way = relative(workspacePath, resolve(workspacePath, path));
    if (way === '' || way.startsWith('..') || isAbsolute(way)) throw new Error(`patch path escapes workspace: ${path}`);
  }
}
