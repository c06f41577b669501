// The loopback server. Any page in any browser on this machine can reach its port, so nothing is answered without
// the exact Host (against DNS rebinding) and the session cookie, and no socket opens without the exact Origin and
// the page's mark too.

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import type { Off } from '#bridge';
import { INTERFACE_HOSTNAME, SOCKET_PATH, UPLOAD } from '../calls';
import type { App } from '../contract';
import { createEmitter } from '../emitter';
import { createDocuments, type ServedDocument } from './documents';
import { type PageMode, respondWithInterface } from './interface';
import type { MainPage } from './page';
import { listenOnKeptPort } from './port';
import { refuse, send, setHeaders } from './responses';
import { createSession } from './session';
import { createUploads } from './uploads';

const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;
const NOT_ADMITTED = 'This address does not open Oskavel any more. Use the newest one that the program has printed.';

export interface LoopbackServer {
  /** The interface's origin. */
  origin: string;
  cookie: { name: string; value: string };
  /** Opens the socket for a window of our own. It must reach no file and no argument list. */
  windowMark: string;
  /** An address that opens the interface once, within ten minutes. */
  issueAddress(): string;
  /** Someone came with the right address too late. */
  onAddressExpired(listener: () => void): Off;
  /** Serves the text on a private origin that reaches nothing else but the vendor scripts. */
  serveDocument(html: string): ServedDocument;
  /** The same inside a page of that title, which confines it as the main window does. */
  serveFramed(html: string, title: string): ServedDocument;
  isDocument(url: string): boolean;
  close(): void;
}

interface ServerOptions {
  app: App;
  page: MainPage;
  pageMode(): PageMode;
  /** Headers by the text that an address must contain to get them. */
  headerRules: Map<string, Record<string, string>>;
}

export async function startServer({ app, page, pageMode, headerRules }: ServerOptions): Promise<LoopbackServer> {
  const server = createServer();
  const port = await listenOnKeptPort(server, app.path('userData'));
  const host = `${INTERFACE_HOSTNAME}:${port}`;
  const origin = `http://${host}`;
  const session = createSession(port);
  const documents = createDocuments(port, join(app.path('resources'), 'vendor'));
  const storeUpload = createUploads(app.path('temp'));
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
  const events = createEmitter<'address-expired'>();

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === 'POST' && comesFromMainPage(request, UPLOAD.path)) {
      const name = decodeURIComponent(String(request.headers[UPLOAD.nameHeader]));
      return send(response, '.txt', await storeUpload(name, request));
    }
    const asked = `http://${request.headers.host}`;
    const known = asked === origin || documents.has(asked);
    if (!known || request.method !== 'GET' || !request.url?.startsWith('/')) return refuse(response, 403, 'Forbidden');

    const url = new URL(asked + request.url);
    for (const [part, headers] of headerRules) if (url.href.includes(part)) setHeaders(response, headers);
    if (asked !== origin) return documents.respond(url, response);

    const key = url.searchParams.get('key');
    if (key !== null) return tradeKey(key, request, response);
    if (!session.admits(request)) return refuse(response, 403, NOT_ADMITTED);
    return respondWithInterface(app, pageMode(), url, response);
  }

  function tradeKey(key: string, request: IncomingMessage, response: ServerResponse): void {
    const verdict = session.redeem(key);
    if (verdict === 'accepted' || session.admits(request)) {
      const { name, value } = session.cookie;
      response.writeHead(303, { Location: '/', 'Set-Cookie': `${name}=${value}; Path=/; HttpOnly; SameSite=Strict` });
      response.end();
      return;
    }
    if (verdict === 'expired') events.emit('address-expired');
    refuse(response, 403, NOT_ADMITTED);
  }

  function comesFromMainPage(request: IncomingMessage, expectedPath: string): boolean {
    const { headers, url = '' } = request;
    const [path, mark = ''] = url.split('?');
    if (headers.host !== host || headers.origin !== origin || path !== expectedPath) return false;
    return session.admits(request) && session.admitsMark(mark);
  }

  server.on('request', (request, response) => {
    respond(request, response).catch((error) => refuse(response, 500, `This page cannot be loaded: ${error.message}`));
  });
  server.on('upgrade', (request, socket, head) => {
    if (comesFromMainPage(request, SOCKET_PATH)) {
      sockets.handleUpgrade(request, socket, head, page.attach);
    } else {
      socket.on('error', () => {}).end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n', () => socket.destroy());
    }
  });

  return {
    origin,
    cookie: session.cookie,
    windowMark: session.windowMark,
    issueAddress: () => `${origin}/?key=${session.issueKey()}`,
    onAddressExpired: (listener) => events.on('address-expired', listener),
    serveDocument: documents.serve,
    serveFramed: documents.serveFramed,
    isDocument: (url) => documents.has(url.replace(/\/$/, '')),
    close: () => void server.close(),
  };
}
