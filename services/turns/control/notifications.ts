/*
 * Validates a notification request, shows it through the desktop and reports whether it was shown.
 * A later click reveals the main window, if there is one, and pushes the title, body and link to
 * the interface.
 */
import { type NotificationRequest, type NotificationResult, notifications } from '#bridge';
import { desktop, getMainWindow, revealWindow } from '#platform';
import { asString, push } from '#services/base';

/** A click on the notification brings the window forward and tells it the link. */
export function pushNotification(request: NotificationRequest): NotificationResult {
  if (!asString(request?.title)) throw new Error('title required');
  const { title, body, deepLink = null } = request;
  if (!asString(body)) throw new Error('body required');
  // Missing support is an ordinary result, while a missing title or body throws.
  if (!desktop().notifications.supported()) return { shown: false, reason: 'notifications unsupported' };
  desktop().notifications.show({
    title,
    body,
    click() {
      const window = getMainWindow();
      if (window) revealWindow(window);
      push(notifications.onClicked, { title, body, deepLink });
    },
  });
  return { shown: true };
}
