/*
 * Pushes a notification by request and reports clicks on notifications later, as a separate event.
 */
import { event, request } from '../declare';
import type { NotificationClick, NotificationRequest, NotificationResult } from '../records/notices';

export const notifications = {
  push: request<[input: NotificationRequest], NotificationResult>('notifications:push', 1),
  onClicked: event<NotificationClick>('notifications:clicked'),
};
