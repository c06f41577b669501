import { SOCKET_PATH } from '../calls';
import { createLink, type Link } from '../link';
import { pageToken } from './token';

/** Usable at once: what is sent before the socket is open waits for it. */
export function connectToBackEnd(onLost: () => void): Link {
  const { link, connect, receive, disconnect } = createLink();
  const socket = new WebSocket(`ws://${location.host}${SOCKET_PATH}?${pageToken()}`);
  socket.binaryType = 'arraybuffer';
  const early: (string | Uint8Array<ArrayBuffer>)[] = [];

  connect((message) => (socket.readyState === WebSocket.CONNECTING ? early.push(message) : socket.send(message)));
  socket.onopen = () => {
    for (const message of early.splice(0)) socket.send(message);
  };
  socket.onmessage = ({ data }) => receive(typeof data === 'string' ? data : new Uint8Array(data));
  socket.onclose = ({ reason }) => {
    disconnect();
    onLost();
    showDisconnected(reason || 'Oskavel has stopped.');
  };
  // A page that comes back from the browser's history cache has lost its socket, and events with it.
  addEventListener('pageshow', ({ persisted }) => persisted && location.reload());
  return link;
}

/** A strip and no cover, so that what the user was writing can still be copied. */
function showDisconnected(reason: string): void {
  const strip = document.createElement('div');
  strip.role = 'alert';
  strip.textContent = `${reason} This page is no longer connected.`;
  strip.style.cssText =
    'position:fixed;inset:0 0 auto;z-index:2147483647;padding:8px;text-align:center;' +
    'font:14px system-ui,sans-serif;color:#f6e7c8;background:#5a4318';
  document.documentElement.append(strip);
}
