import { unbuiltRequest } from '../declare';

export const afterAction = {
  get: unbuiltRequest<[conversationId: string]>('after-action:get', 1),
};
