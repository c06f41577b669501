/*
 * Looks up tools and their past calls, and carries the approval exchange: onApprovalRequired
 * announces a request, respondToApproval sends the decision, and onApprovalResolved names the
 * settled callId.
 */
import { event, request } from '../declare';
import type { ApprovalRequest, ApprovalResponse } from '../records/approvals';
import type { ToolCallRecord, ToolDescriptor, ToolStub } from '../records/tools';

/**
 * list gives stubs; full descriptors come from get, resolve or search. Paging with an offset also
 * needs the limit position filled.
 */
export const tools = {
  list: request<[], ToolStub[]>('tools:list', 0),
  get: request<[id: string], ToolDescriptor>('tools:get', 1),
  resolve: request<[names: string[]], ToolDescriptor[]>('tools:resolve', 1),
  search: request<[payload: { query: string; maxResults?: number }], ToolDescriptor[]>('tools:search', 1),
  getRecentCalls: request<[limit?: number], ToolCallRecord[]>('tools:getRecentCalls', 1),
  getCallsForConversation: request<[conversationId: string, limit?: number, offset?: number], ToolCallRecord[]>(
    'tools:getCallsForConversation',
    3,
  ),
  respondToApproval: request<[response: ApprovalResponse], null>('tools:respondToApproval', 1),
  onApprovalRequired: event<ApprovalRequest>('tools:approvalRequired'),
  onApprovalResolved: event<{ callId: string }>('tools:approvalResolved'),
};
