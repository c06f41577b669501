/*
 * Keeps the open windows and gives each one its life cycle, whichever kind of body draws it. The
 * map of open windows is the shared state: a window counts as alive while it is in there, and the
 * main window is looked up in it. An unprevented `close` and the body's `gone` event both end in
 * `remove`, which also reports when the last window has closed.
 */
import { pushEvent, reportRefusal } from '../calls';
import type { AppWindow, WindowEvent, WindowOptions, Windows } from '../contract';
import { createEmitter } from '../emitter';
import type { MainPage } from '../server/page';

/** `gone`: the window was closed from outside. */
export type WindowEvents = ReturnType<
  typeof createEmitter<WindowEvent | 'close' | 'gone' | 'open-request' | 'navigate'>
>;

/** What differs between a window of our browser and the address mode's tab. */
export interface WindowBody extends Omit<AppWindow, 'close' | 'isDestroyed' | 'isFocused' | 'send' | `on${string}`> {
  /** From now on, a close by the user raises `close` first. */
  holdClose(): void;
  destroy(): void;
}

export function createWindowList(
  page: MainPage,
  createBody: (options: WindowOptions, events: WindowEvents) => WindowBody,
  onAllClosed: () => void,
): Omit<Windows, 'canOpen'> {
  const open = new Map<AppWindow, { bridge: boolean; events: WindowEvents }>();
  // A Map keeps insertion order, so of two windows with the bridge the older one is main, and the
  // other takes its place when that closes.
  const main = () => [...open].find(([, { bridge }]) => bridge)?.[0] ?? null;
  const mainEvents = () => [...open.values()].find(({ bridge }) => bridge)?.events;

  page.on('started', () => mainEvents()?.emit('page-started'));
  page.answer(reportRefusal, (what, url) => mainEvents()?.emit(what, url));

  function create(options: WindowOptions): AppWindow {
    const events: WindowEvents = createEmitter();
    const { destroy, holdClose, ...body } = createBody(options, events);

    function remove(): void {
      if (!open.has(window)) return;
      destroy();
      // Must come before the deletion, since `main()` searches the map and would no longer find
      // this window.
      if (window === main()) page.dismiss('Oskavel was closed.');
      open.delete(window);
      events.emit('closed');
      // Checked after the `closed` listeners have run, so one that opens a new window straight
      // away keeps this from firing.
      if (open.size === 0) onAllClosed();
    }

    const window: AppWindow = {
      ...body,
      close() {
        if (open.has(window) && !events.emitPreventable('close')) remove();
      },
      isDestroyed: () => !open.has(window),
      isFocused: () => window === main() && page.isFocused() && body.isVisible() && !body.isMinimized(),
      send(channel, payload) {
        if (window === main()) page.tell(pushEvent, channel, payload);
      },
      onOpenRequest: (listener) => events.on('open-request', listener),
      onNavigate: (listener) => events.on('navigate', listener),
      on(event: WindowEvent | 'close', listener: (argument: never) => void) {
        if (event === 'close') holdClose();
        return events.on(event, listener);
      },
    };
    events.on('gone', remove);
    open.set(window, { bridge: options.bridge, events });
    return window;
  }

  return { create, all: () => [...open.keys()], main, onPageStarted: (listener) => page.on('started', listener) };
}
