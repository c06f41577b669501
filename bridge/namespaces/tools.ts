import { event, unbuiltRequest } from '../declare';
import type { ApprovalRequest, ApprovalResponse } from '../records/approvals';
import type { ToolCallRecord, ToolDescriptor, ToolStub } from '../records/tools';

export const tools = {
  list: unbuiltRequest<[], ToolStub[]>('tools:list', 0),
  get: unbuiltRequest<[id: string], ToolDescriptor>('tools:get', 1),
  resolve: unbuiltRequest<[names: string[]], ToolDescriptor[]>('tools:resolve', 1),
  search: unbuiltRequest<[payload: { query: string; maxResults?: number }], ToolDescriptor[]>('tools:search', 1),
  getRecentCalls: unbuiltRequest<[limit?: number], ToolCallRecord[]>('tools:getRecentCalls', 1),
  getCallsForConversation: unbuiltRequest<[conversationId: string, limit?: number, offset?: number], ToolCallRecord[]>(
    'tools:getCallsForConversation',
    3,
  ),
  respondToApproval: unbuiltRequest<[response: ApprovalResponse], null>('tools:respondToApproval', 1),
  onApprovalRequired: event<ApprovalRequest>('tools:approvalRequired'),
  onApprovalResolved: event<{ callId: string }>('tools:approvalResolved'),
};
