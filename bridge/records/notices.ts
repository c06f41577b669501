// What reaches a task, or the user, from outside a turn.

import type { Fields, TaskEvent } from './common';
import type { Conversation } from './conversations';

/** A notice that waits for the task's next turn. */
export interface AsyncEvent extends TaskEvent {
  id: string;
  /** Such as "agent:run:notify". */
  kind: string;
  payload: Fields;
  createdAt: number;
  /** Null until a prompt has taken it. */
  deliveredAt: number | null;
}

/** An `AsyncEvent` as the user is shown it. */
export interface AsyncEventNotice extends Omit<AsyncEvent, 'payload' | 'deliveredAt'> {
  title: string;
  message: string;
}

export interface SessionMessageRequest {
  targetSessionId: string;
  body: string;
  fromSessionId?: string;
}

/** A text that one task has queued in another. */
export interface SessionMessage {
  /** The id of its follow-up. */
  id: string;
  fromSessionId: string | null;
  targetSessionId: string;
  body: string;
  createdAt: number;
}

export type ActiveSession = Pick<Conversation, 'id' | 'title' | 'model' | 'updatedAt'>;

export interface NotificationRequest {
  title: string;
  body: string;
  /** What a click opens, such as "conversation:" and a task's id. */
  deepLink?: string;
}

export type NotificationResult = { shown: true } | { shown: false; reason: string };

export interface NotificationClick extends Omit<NotificationRequest, 'deepLink'> {
  deepLink: string | null;
}
