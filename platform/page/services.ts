/*
 * Reloads the page, writes to the clipboard and shows notifications when asked over the link, and
 * reports over the same link whether the page has the focus.
 */
import { reloadPage, reportFocus, showNotification, writeClipboard } from '../calls';
import type { Link } from '../link';

/** What the desktop layer has the page do for it. */
export function serveDesktop(link: Link): void {
  link.answer(reloadPage, () => location.reload());
  link.answer(writeClipboard, (text) => navigator.clipboard.writeText(text));
  link.answer(showNotification, notify);

  const tellFocus = () => link.tell(reportFocus, document.hasFocus());
  addEventListener('focus', tellFocus);
  addEventListener('blur', tellFocus);
  // Reports the state at the start, which no event would announce.
  tellFocus();
}

async function notify(title: string, body: string): Promise<boolean> {
  if ((await Notification.requestPermission()) !== 'granted') return false;
  const notification = new Notification(title, { body, icon: '/icon.png' });
  return new Promise((resolve) => {
    notification.onclick = () => {
      // Answers before closing: only the first `resolve` counts, and closing leads to `onclose`,
      // which answers false.
      resolve(true);
      window.focus();
      notification.close();
    };
    notification.onclose = notification.onerror = () => resolve(false);
  });
}
