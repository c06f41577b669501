import { unbuiltRequest } from '../declare';

export const agents = {
  list: unbuiltRequest<[conversationId: string]>('agents:list', 1),
  get: unbuiltRequest<[id: string]>('agents:get', 1),
  revoke: unbuiltRequest<[id: string]>('agents:revoke', 1),
};
