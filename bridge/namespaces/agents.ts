import { request } from '../declare';

export const agents = {
  list: request<[conversationId: string]>('agents:list', 1),
  get: request<[id: string]>('agents:get', 1),
  revoke: request<[id: string]>('agents:revoke', 1),
};
