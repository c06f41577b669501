import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const askUser = {
  respond: unbuiltRequest<[payload: Fields]>('ask-user:respond', 1),
  list: unbuiltRequest<[]>('ask-user:list', 0),
  cancelAll: unbuiltRequest<[]>('ask-user:cancelAll', 0),
  onAwaiting: event<Fields>('ask-user:awaiting'),
};
