import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const tools = {
  list: request<[]>('tools:list', 0),
  get: request<[id: string]>('tools:get', 1),
  resolve: request<[names: string[]]>('tools:resolve', 1),
  search: request<[payload: Fields]>('tools:search', 1),
  getRecentCalls: request<[limit?: number]>('tools:getRecentCalls', 1),
  getCallsForConversation: request<[conversationId: string, limit?: number, offset?: number]>(
    'tools:getCallsForConversation',
    3,
  ),
  respondToApproval: request<[response: Fields]>('tools:respondToApproval', 1),
  onApprovalRequired: event<Fields>('tools:approvalRequired'),
  onApprovalResolved: event<{ callId: string }>('tools:approvalResolved'),
};
