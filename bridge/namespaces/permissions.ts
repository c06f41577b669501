import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const permissions = {
  listGlobalPolicies: unbuiltRequest<[]>('permissions:listGlobalPolicies', 0),
  setGlobalPolicy: unbuiltRequest<[toolId: string, decision: string]>('permissions:setGlobalPolicy', 2),
  clearConversationPolicies: unbuiltRequest<[conversationId: string]>('permissions:clearConversationPolicies', 1),
  listPolicies: unbuiltRequest<[]>('permissions:listPolicies', 0),
  addPolicy: unbuiltRequest<[input: Fields]>('permissions:addPolicy', 1),
  deletePolicy: unbuiltRequest<[id: string]>('permissions:deletePolicy', 1),
  clearScope: unbuiltRequest<[scope: string]>('permissions:clearScope', 1),
  clearConversation: unbuiltRequest<[conversationId: string]>('permissions:clearConversation', 1),
};
