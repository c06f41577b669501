/*
 * Reads and edits the policies that decide on tool use. Global policies are keyed by toolId, other
 * policies by their own id, and whole groups can be cleared by scope or by conversation.
 */
import { request } from '../declare';
import type { Decision, PermissionPolicy, PolicyInput, PolicyScope } from '../records/approvals';

/**
 * clearConversationPolicies and clearConversation are separate channels: the first answers null,
 * the second the number removed. They cannot be swapped where the count is used.
 */
export const permissions = {
  listGlobalPolicies: request<[], { toolId: string; decision: Decision }[]>('permissions:listGlobalPolicies', 0),
  /** A null decision removes the tool's global policy. */
  setGlobalPolicy: request<[toolId: string, decision: Decision | null], null>('permissions:setGlobalPolicy', 2),
  clearConversationPolicies: request<[conversationId: string], null>('permissions:clearConversationPolicies', 1),
  listPolicies: request<[], { policies: PermissionPolicy[]; memoryFallback: boolean }>('permissions:listPolicies', 0),
  addPolicy: request<[input: PolicyInput], PermissionPolicy>('permissions:addPolicy', 1),
  deletePolicy: request<[id: string], { removed: boolean }>('permissions:deletePolicy', 1),
  clearScope: request<[scope: PolicyScope], { removed: number }>('permissions:clearScope', 1),
  clearConversation: request<[conversationId: string], { removed: number }>('permissions:clearConversation', 1),
};
