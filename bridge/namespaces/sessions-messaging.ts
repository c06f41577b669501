/*
 * Sends a message between sessions and delivers incoming ones, both in the same record type.
 */
import { event, request } from '../declare';
import type { SessionMessage, SessionMessageRequest } from '../records/notices';

export const sessionsMessaging = {
  sendMessage: request<[input: SessionMessageRequest], SessionMessage>('sessions-messaging:sendMessage', 1),
  onIncoming: event<SessionMessage>('sessions:incoming-message'),
};
