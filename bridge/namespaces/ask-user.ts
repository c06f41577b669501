import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const askUser = {
  respond: request<[payload: Fields]>('ask-user:respond', 1),
  list: request<[]>('ask-user:list', 0),
  cancelAll: request<[]>('ask-user:cancelAll', 0),
  onAwaiting: event<Fields>('ask-user:awaiting'),
};
