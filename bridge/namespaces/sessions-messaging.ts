import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const sessionsMessaging = {
  sendMessage: unbuiltRequest<[input: Fields]>('sessions-messaging:sendMessage', 1),
  onIncoming: event<Fields>('sessions:incoming-message'),
};
