import { request } from '../declare';
import type { Fields } from '../records/common';

export const permissions = {
  listGlobalPolicies: request<[]>('permissions:listGlobalPolicies', 0),
  setGlobalPolicy: request<[toolId: string, decision: string]>('permissions:setGlobalPolicy', 2),
  clearConversationPolicies: request<[conversationId: string]>('permissions:clearConversationPolicies', 1),
  listPolicies: request<[]>('permissions:listPolicies', 0),
  addPolicy: request<[input: Fields]>('permissions:addPolicy', 1),
  deletePolicy: request<[id: string]>('permissions:deletePolicy', 1),
  clearScope: request<[scope: string]>('permissions:clearScope', 1),
  clearConversation: request<[conversationId: string]>('permissions:clearConversation', 1),
};
