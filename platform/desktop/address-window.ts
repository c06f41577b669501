// The address mode: where no window can be opened, the main window is whichever tab the user opens at the printed
// address. It outlives that tab, so what waits for the user is still there when the page comes back.

import type { Off } from '#bridge';
import { reloadPage } from '../calls';
import type { WindowOptions } from '../contract';
import type { LoopbackServer } from '../server';
import type { MainPage } from '../server/page';
import type { WindowBody, WindowEvents } from './windows';

/** A page that is only reloading is back sooner, and needs no new address. */
const RELOAD_GRACE_MS = 2000;

export function createAddressWindow(
  { x = 0, y = 0, width, height }: WindowOptions,
  events: WindowEvents,
  server: LoopbackServer,
  page: MainPage,
): WindowBody {
  let grace: NodeJS.Timeout | undefined;
  const announce = () => console.log(`Open ${server.issueAddress()} in a browser on this machine.`);
  const subscriptions: Off[] = [
    server.onAddressExpired(announce),
    page.on('connected', () => clearTimeout(grace)),
    page.on('disconnected', () => {
      grace = setTimeout(announce, RELOAD_GRACE_MS);
    }),
  ];
  const nothing = () => {};
  const refuse = () => {
    throw new Error('The address mode shows only the interface');
  };

  return {
    loadInterface() {
      announce();
      queueMicrotask(() => events.emit('ready-to-show'));
    },
    loadHtml: refuse,
    loadFile: refuse,
    reload: () => page.tell(reloadPage),
    focus() {
      if (!page.isConnected()) announce();
    },
    destroy() {
      clearTimeout(grace);
      for (const off of subscriptions) off();
    },
    toggleDevTools: nothing,
    holdClose: nothing,
    show: nothing,
    hide: nothing,
    minimize: nothing,
    restore: nothing,
    maximize: nothing,
    unmaximize: nothing,
    isVisible: () => true,
    isMinimized: () => false,
    isMaximized: () => false,
    isFullScreen: () => false,
    bounds: () => ({ x, y, width, height }),
  };
}
