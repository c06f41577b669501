/*
 * Connects the interface's permission calls to the approval service and the policy store. Two of
 * the calls answer a question that is waiting for the user; the others list, add or remove stored
 * policies. Ids, scopes and decisions given as text are checked before they go on, so a bad one
 * ends as an error that names its field. No state is kept here.
 */
import { mcp, type PermissionPolicy, type PolicyInput, permissions, tools } from '#bridge';
import { asString, handle, isRecord, oneOf, requiredText } from '#services/base';
import { permissionsService } from './approvals';
import {
  canonicalWorkspacePath,
  clearPoliciesForConversation,
  clearPoliciesForScope,
  deletePolicies,
  deletePolicy,
  isUsingMemoryFallback,
  listPolicies,
  upsertPolicy,
} from './policies';

const VALID_DECISIONS = ['allow', 'deny'] as const;
/**
 * An answer's scopes are not a policy's scopes. "once" stores nothing and "always" is stored as
 * "global", so neither is accepted when a policy is added directly.
 */
const VALID_SCOPES = ['once', 'conversation', 'workspace', 'always'] as const;
const VALID_POLICY_SCOPES = ['conversation', 'workspace', 'global'] as const;
const VALID_POLICY_SUBJECT_KINDS = ['tool', 'risk'] as const;

export function registerPermissionsHandlers(): void {
  handle(tools.respondToApproval, (response) => {
    if (typeof response?.callId !== 'string') throw new Error('callId is required');
    oneOf(VALID_DECISIONS, response.decision, 'decision');
    oneOf(VALID_SCOPES, response.scope, 'scope');
    // The first answer removes the question, so a second one, or one that comes after a
    // cancellation, ends here as an error.
    if (!permissionsService.respond(response)) throw new Error('This approval is no longer pending.');
  });
  handle(mcp.approveToolCall, (callId, approved) => {
    if (typeof callId !== 'string') throw new Error('callId is required');
    // A late answer is ignored here, as the result of respond is not looked at. With the scope
    // "once" no policy is stored.
    permissionsService.respond({ callId, decision: approved ? 'allow' : 'deny', scope: 'once' });
  });
  handle(permissions.listGlobalPolicies, () =>
    listPolicies()
      .filter(isGlobalToolPolicy)
      .map(({ subject, decision }) => ({ toolId: subject, decision })),
  );
  handle(permissions.setGlobalPolicy, (toolId, decision) => {
    const subject = requiredText(toolId, 'toolId');
    // Null takes the stored answer away, which is not the same as a deny. A risk policy with the
    // same subject, such as "write", stays.
    if (decision === null) deletePolicies((policy) => isGlobalToolPolicy(policy) && policy.subject === subject);
    else
      upsertPolicy({
        scope: 'global',
        subjectKind: 'tool',
        subject,
        decision: oneOf(VALID_DECISIONS, decision, 'decision'),
      });
  });
  handle(permissions.clearConversationPolicies, (id) => {
    clearPoliciesForConversation(requiredText(id, 'conversationId'));
  });
  handle(permissions.listPolicies, () => ({ policies: listPolicies(), memoryFallback: isUsingMemoryFallback() }));
  handle(permissions.addPolicy, (input) => upsertPolicy(checkedPolicy(input)));
  handle(permissions.deletePolicy, (id) => ({ removed: deletePolicy(requiredText(id, 'id')) }));
  handle(permissions.clearScope, (scope) => ({
    removed: clearPoliciesForScope(oneOf(VALID_POLICY_SCOPES, scope, 'scope')),
  }));
  handle(permissions.clearConversation, (id) => ({
    removed: clearPoliciesForConversation(requiredText(id, 'conversationId')),
  }));
}

function isGlobalToolPolicy({ scope, subjectKind }: PermissionPolicy): boolean {
  return scope === 'global' && subjectKind === 'tool';
}

function checkedPolicy(input: PolicyInput): PolicyInput {
  if (!isRecord(input)) throw new Error('input is required');
  // Built field by field, so other properties of the input go no further.
  const policy = {
    scope: oneOf(VALID_POLICY_SCOPES, input.scope, 'scope'),
    subjectKind: oneOf(VALID_POLICY_SUBJECT_KINDS, input.subjectKind, 'subjectKind'),
    subject: requiredText(input.subject, 'subject'),
    decision: oneOf(VALID_DECISIONS, input.decision, 'decision'),
    conversationId: asString(input.conversationId),
    workspacePath: asString(input.workspacePath),
  };
  if (policy.scope === 'conversation' && !policy.conversationId) {
    throw new Error('conversationId is required for conversation-scoped policies');
  }
  // The path is only tested here, which also refuses a blank one. The store puts it into canonical
  // form itself.
  if (policy.scope === 'workspace' && !canonicalWorkspacePath(policy.workspacePath)) {
    throw new Error('workspacePath is required for workspace-scoped policies');
  }
  return policy;
}
