import { request } from '../declare';

export const afterAction = {
  get: request<[conversationId: string]>('after-action:get', 1),
};
