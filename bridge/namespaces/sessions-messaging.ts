import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const sessionsMessaging = {
  sendMessage: request<[input: Fields]>('sessions-messaging:sendMessage', 1),
  onIncoming: event<Fields>('sessions:incoming-message'),
};
