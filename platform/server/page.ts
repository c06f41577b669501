import type { WebSocket } from 'ws';
import type { Off } from '#bridge';
import { reportFocus, sendRequest } from '../calls';
import { createEmitter } from '../emitter';
import { createLink, type Link } from '../link';
import type { RequestTable } from '../requests';

/** `started`: a freshly loaded page has sent its first request, so its listeners are in place. */
type PageEvent = 'connected' | 'started' | 'disconnected';

/** The main window's page as the back end sees it. It outlasts reloads, and so do the answers given to it. */
export interface MainPage extends Link {
  isConnected(): boolean;
  isFocused(): boolean;
  on(event: PageEvent, listener: () => void): Off;
  /** Takes an admitted socket as the page from now on. */
  attach(socket: WebSocket): void;
  /** The page shows `reason` to the user. */
  dismiss(reason: string): void;
}

const NORMAL_CLOSURE = 1000;

export function createMainPage(requests: RequestTable): MainPage {
  const { link, connect, receive, disconnect } = createLink();
  const events = createEmitter<PageEvent>();
  let current: { socket: WebSocket; started: boolean; focused: boolean } | undefined;

  link.answer(sendRequest, (channel, ...args) => {
    if (current && !current.started) {
      current.started = true;
      // A listener that throws must not fail the request.
      queueMicrotask(() => events.emit('started'));
    }
    return requests.dispatch(channel, args);
  });
  link.answer(reportFocus, (focused) => {
    if (current) current.focused = focused;
  });

  function dismiss(reason: string): void {
    if (!current) return;
    current.socket.close(NORMAL_CLOSURE, reason);
    current = undefined;
    disconnect();
    events.emit('disconnected');
  }

  function attach(socket: WebSocket): void {
    dismiss('Oskavel was opened in another tab.');
    current = { socket, started: false, focused: false };
    connect((message) => socket.send(message));
    socket.on(
      'message',
      (data: Buffer, isBinary) => current?.socket === socket && receive(isBinary ? data : data.toString()),
    );
    socket.on('close', () => current?.socket === socket && dismiss(''));
    socket.on('error', (error) => console.error('[main] Interface connection error:', error.message));
    events.emit('connected');
  }

  return {
    ...link,
    isConnected: () => current !== undefined,
    isFocused: () => current?.focused ?? false,
    on: events.on,
    attach,
    dismiss,
  };
}
