// The interface never leaves its page and opens no windows: the back end hears what was wanted and decides.
// In a window of our own the browser is held to the same from outside; refusing here first spares the user a flash.

import { reportRefusal } from '../calls';
import type { Link } from '../link';

/** With Ctrl or Cmd, these open the browser's own windows, tabs and dialogs, or close ours. */
const BROWSER_KEYS = new Set('dhjnopstuw');

export function guardPage(link: Link, inOwnWindow: boolean): void {
  refuseNewWindows(link);
  refuseNavigation(link);
  if (!inOwnWindow) return;
  listenLast('keydown', suppressBrowserKey);
  listenLast('contextmenu', suppressPageMenu);
}

/** A relative link leads to our own server, where the system's browser has no business. */
function report(link: Link, what: 'open-request' | 'navigate', url: string): void {
  if (!url.startsWith(`${location.origin}/`)) link.tell(reportRefusal, what, url);
}

function refuseNewWindows(link: Link): void {
  window.open = (url = '') => {
    report(link, 'open-request', String(url));
    return null;
  };
  const onClick = (event: MouseEvent) => {
    const anchor = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
    if (!anchor?.href || anchor.hasAttribute('download') || event.defaultPrevented || event.button > 1) return;
    if (anchor.target !== '_blank' && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
    event.preventDefault();
    window.open(anchor.href);
  };
  addEventListener('click', onClick);
  addEventListener('auxclick', onClick);
}

function refuseNavigation(link: Link): void {
  // Older browsers, which only the address mode can meet, lack this interface.
  window.navigation?.addEventListener('navigate', (event) => {
    const staysHere = event.destination.sameDocument || event.navigationType === 'reload';
    if (staysHere || event.downloadRequest !== null) return;
    event.preventDefault();
    report(link, 'navigate', event.destination.url);
  });
}

export function suppressBrowserKey(event: KeyboardEvent): void {
  const withCommand = (event.ctrlKey || event.metaKey) && !event.altKey;
  const opensTool = event.key === 'F1' || (event.shiftKey && event.key === 'Escape');
  if (opensTool || (withCommand && BROWSER_KEYS.has(event.key.toLowerCase()))) event.preventDefault();
}

/** The browser's menu is of use on text. Elsewhere it offers to save, print and translate the interface. */
function suppressPageMenu(event: MouseEvent): void {
  const onText = (event.target as Element).matches(':read-write') || String(getSelection()) !== '';
  if (!onText) event.preventDefault();
}

/** Added anew while each event is on its way down, so that no listener of the interface finds it claimed already. */
function listenLast<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void) {
  const moveLast = () => {
    removeEventListener(type, listener);
    addEventListener(type, listener);
  };
  addEventListener(type, moveLast, { capture: true });
}
