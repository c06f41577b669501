import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const plan = {
  get: request<[conversationId: string]>('plan:get', 1),
  update: request<[conversationId: string, input: Fields]>('plan:update', 2),
  listAllState: request<[]>('plan:listAllState', 0),
  clearConversationState: request<[conversationId: string]>('plan:clearConversationState', 1),
  clearAllState: request<[]>('plan:clearAllState', 0),
  goalTransition: request<[conversationId: string, input: Fields]>('plan:goalTransition', 2),
  isModeActive: request<[conversationId: string]>('plan:isModeActive', 1),
  enterMode: request<[conversationId: string]>('plan:enterMode', 1),
  exitMode: request<[conversationId: string]>('plan:exitMode', 1),
  onUpdated: event<Fields>('plan:updated'),
  onModeChanged: event<Fields>('plan:mode-changed'),
};
