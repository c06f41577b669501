import { openDocumentWindow, placeDocument, showDocument } from '../calls';
import { documentFrame } from '../document-frame';
import type { Link } from '../link';
import { createOverlay } from './overlay';

/** Taken before the page's guards replace it. */
const openWindow = window.open.bind(window);

export function serveDocuments(link: Link): void {
  const overlay = createOverlay();
  link.answer(placeDocument, overlay.place);
  // A new frame each time: navigating the old one would add to the page's history.
  link.answer(showDocument, (url) => {
    overlay.element.innerHTML = url ? documentFrame(url) : '';
    overlay.setVisible(Boolean(url));
  });
  link.answer(openDocumentWindow, (url, width, height) => {
    if (openWindow(url, '_blank', `popup,width=${width},height=${height}`)) return;
    throw new Error('The browser has blocked the window. Allow pop-ups for this page and try again.');
  });
}
