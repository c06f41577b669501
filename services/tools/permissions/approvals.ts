// Decides whether one tool call may run: by a stored policy, or else by asking the user and waiting for as long as
// the answer takes.

import { dirname } from 'node:path';
import {
  type ApprovalOutcome,
  type ApprovalRequest,
  type ApprovalResponse,
  type ApprovalScope,
  mcp,
  type PolicyInput,
  tools,
} from '#bridge';
import { getMainWindow, onPageStarted, perRun } from '#platform';
import { push, type ToolCallContext } from '#services/base';
import { getConversation, getProject, getProjectWorkspace } from '#services/conversations';
import { recordEvent } from '#services/event-log';
import { repositoryOfWorktree } from '#services/exec';
import { getActiveWorkspace } from '#services/settings';
import { clearPoliciesForConversation, upsertPolicy } from './policies';
import { resolveDecision } from './resolution';
import { risksCarrySandboxBypass } from './rule';

/** The questions that wait for the user, by call id, each with the function that ends it. */
const pending = perRun(() => new Map<string, (response: ApprovalResponse) => void>());

export const permissionsService = {
  requestApprovalDetailed,
  respond,
  cancelPending,
  cancelAllPending,
  clearConversationPolicies: clearPoliciesForConversation,
};

/** Rejects when the signal has already fired. When it fires later, the open question ends as a denial. */
async function requestApprovalDetailed(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalOutcome> {
  signal?.throwIfAborted();
  const placed = { ...request, workspacePath: request.workspacePath ?? activeWorkspace() };
  const alwaysAsks = request.dangerous || risksCarrySandboxBypass(request.risks);
  const match = alwaysAsks ? undefined : resolveDecision(placed);
  const outcome = match
    ? { decision: match.decision, source: `policy:${match.policyId}` }
    : await askUser(placed, signal);
  if (alwaysAsks) outcome.source += '+sandbox-bypass';
  emitApprovalEvent(placed, outcome, match?.policyId);
  return outcome;
}

/** False when no such question is open. */
function respond(response: ApprovalResponse): boolean {
  const complete = pending().get(response.callId);
  if (!complete) return false;
  pending().delete(response.callId);
  complete(response);
  push(tools.onApprovalResolved, { callId: response.callId });
  return true;
}

function cancelPending(callId: string): void {
  respond({ callId, decision: 'deny', scope: 'once' });
}

function cancelAllPending(): void {
  for (const callId of [...pending().keys()]) cancelPending(callId);
}

/**
 * The folder whose policies decide a call: the one that its turn works in, even when the user has opened another since.
 * A task in a worktree stays under the policies of its project's folder, or else of the repository's.
 */
export function policyWorkspace({ conversationId, workspacePath = '' }: ToolCallContext): string {
  const task = conversationId ? getConversation(conversationId) : undefined;
  const origin =
    task?.kind === 'worktree' && (getProject(task.projectId ?? '')?.path || repositoryFolder(workspacePath));
  return origin || workspacePath || getProjectWorkspace(task?.projectId);
}

function repositoryFolder(worktree: string): string | undefined {
  const gitFolder = repositoryOfWorktree(worktree, [worktree]);
  return gitFolder ? dirname(gitFolder) : undefined;
}

function activeWorkspace(): string | undefined {
  try {
    return getActiveWorkspace();
  } catch {
    // The working directory, which is the last resort, was deleted.
    return undefined;
  }
}

async function askUser(request: ApprovalRequest, signal?: AbortSignal): Promise<ApprovalOutcome> {
  if (!getMainWindow()) return { decision: 'deny', source: 'no-window' };
  if (pending().has(request.callId)) throw new Error('Approval request is already pending');

  return new Promise((resolve) => {
    const cancel = () => cancelPending(request.callId);
    signal?.addEventListener('abort', cancel);
    // A page that was reloaded, or still loading, has not heard the question.
    const stopRepeating = onPageStarted(() => announce(request));
    pending().set(request.callId, ({ decision, scope }) => {
      signal?.removeEventListener('abort', cancel);
      stopRepeating();
      const policyId = persistAnswer(request, scope, { subjectKind: 'tool', subject: request.toolId, decision });
      resolve({ decision, scope, source: policyId ? `policy:${policyId}` : 'modal' });
    });
    announce(request);
  });
}

function announce(request: ApprovalRequest): void {
  const { callId, serverId, name, args } = request;
  push(tools.onApprovalRequired, request);
  push(mcp.onConfirmationRequired, { callId, serverId, toolName: name.replace(/^.*?__/s, ''), args });
}

/** Stores a policy that reaches as far as the user chose, and answers its id, or nothing when none is stored. */
export function persistAnswer(
  { conversationId, workspacePath }: ApprovalRequest,
  scope: ApprovalScope,
  rule: Pick<PolicyInput, 'subjectKind' | 'subject' | 'decision'>,
): string | undefined {
  try {
    if (scope === 'always') return upsertPolicy({ ...rule, scope: 'global' }).id;
    if (scope === 'workspace' && workspacePath) return upsertPolicy({ ...rule, scope, workspacePath }).id;
    if (scope === 'conversation' && conversationId) return upsertPolicy({ ...rule, scope, conversationId }).id;
  } catch (error) {
    console.error('[permissions-store] failed to persist policy:', error);
  }
  return undefined;
}

function emitApprovalEvent(request: ApprovalRequest, outcome: ApprovalOutcome, policyId?: string): void {
  const { callId, toolId, name, providerKind, serverId, risks, conversationId, correlationId, workspacePath } = request;
  const allowed = outcome.decision === 'allow';
  recordEvent({
    type: allowed ? 'tool.call.approved' : 'tool.call.denied',
    actorKind: outcome.scope ? 'user' : 'system',
    severity: allowed ? 'info' : 'warning',
    conversationId,
    correlationId,
    workspacePath,
    toolCallId: callId,
    entityKind: 'tool',
    entityId: toolId,
    payload: { toolId, name, providerKind, serverId, risks, source: outcome.source, policyId },
  });
}
