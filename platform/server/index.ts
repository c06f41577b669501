// The loopback server. Any page in any browser on this machine can reach its port, so nothing is answered without
// the exact Host (against DNS rebinding) and the session cookie, and no socket opens without the exact Origin and
// the token too.
//
// While the program is off, another process can listen on its port and leave a service worker, a cached script or an
// open tab behind in the user's browser. So the address mode has a new host name in every run, which nobody can have
// prepared. Our own browser runs only while we hold the port, and keeps one name.

import { randomBytes } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import type { Off } from '#bridge';
import { SOCKET_PATH, saveStorage, TOKEN_FRAGMENT, UPLOAD } from '../calls';
import type { App } from '../contract';
import { createEmitter } from '../emitter';
import { createDocuments, type ServedDocument } from './documents';
import { type BridgeOptions, respondWithInterface } from './interface';
import type { MainPage } from './page';
import { listenOnKeptPort } from './port';
import { refuse, send, setHeaders } from './responses';
import { createSavedStorage } from './saved-storage';
import { createSession } from './session';
import { createUploads } from './uploads';

const MAX_MESSAGE_BYTES = 512 * 1024 * 1024;
const NOT_ADMITTED = 'This address does not open Oskavel any more. Use the newest one that the program has printed.';

export interface LoopbackServer {
  /** The interface's origin in a window of our own. */
  origin: string;
  cookie: { name: string; value: string };
  /** Opens the socket. It must reach no file and no argument list. */
  token: string;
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
  /** Headers by the text that an address must contain to get them. */
  headerRules: Map<string, Record<string, string>>;
}

export async function startServer({ app, page, headerRules }: ServerOptions): Promise<LoopbackServer> {
  const server = createServer();
  const port = await listenOnKeptPort(server, app.path('userData'));
  const windowOrigin = `http://oskavel.localhost:${port}`;
  const addressOrigin = `http://oskavel-${randomBytes(8).toString('hex')}.localhost:${port}`;
  const isInterface = (origin: string) => origin === windowOrigin || origin === addressOrigin;
  const storage = createSavedStorage(app.path('userData'));
  const session = createSession(port);
  const documents = createDocuments(port, join(app.path('resources'), 'vendor'));
  const storeUpload = createUploads(app.path('uploads'));
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_MESSAGE_BYTES, perMessageDeflate: false });
  const events = createEmitter<'address-expired'>();
  page.answer(saveStorage, storage.save);

  async function respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.method === 'POST' && comesFromMainPage(request, UPLOAD.path)) {
      const name = decodeURIComponent(String(request.headers[UPLOAD.nameHeader]));
      return send(response, '.txt', await storeUpload(name, request));
    }
    const asked = `http://${request.headers.host}`;
    const known = isInterface(asked) || documents.has(asked);
    if (!known || request.method !== 'GET' || !request.url?.startsWith('/')) return refuse(response, 403, NOT_ADMITTED);

    const url = new URL(asked + request.url);
    for (const [part, headers] of headerRules) if (url.href.includes(part)) setHeaders(response, headers);
    if (!isInterface(asked)) return documents.respond(url, response);

    const key = url.searchParams.get('key');
    if (key !== null && asked === addressOrigin) return tradeKey(key, request, response);
    if (!session.hasCookie(request)) return refuse(response, 403, NOT_ADMITTED);
    const bridge: BridgeOptions =
      asked === windowOrigin ? { mode: 'window' } : { mode: 'address', storage: storage.read() };
    return respondWithInterface(app, bridge, url, response);
  }

  function tradeKey(key: string, request: IncomingMessage, response: ServerResponse): void {
    const outcome = session.redeem(key);
    if (outcome === 'accepted') {
      const { name, value } = session.cookie;
      response.setHeader('Set-Cookie', `${name}=${value}; Path=/; HttpOnly; SameSite=Strict`);
      // A browser sends a fragment to no server.
      response.writeHead(303, { Location: `/${TOKEN_FRAGMENT}${session.token}` }).end();
    } else if (session.hasCookie(request)) {
      // The browser that was let in before has the token still. Whoever has only caught the cookie must not learn it.
      response.writeHead(303, { Location: '/' }).end();
    } else {
      if (outcome === 'expired') events.emit('address-expired');
      refuse(response, 403, NOT_ADMITTED);
    }
  }

  function comesFromMainPage(request: IncomingMessage, expectedPath: string): boolean {
    const { headers, url = '' } = request;
    const [path, token = ''] = url.split('?');
    const asked = `http://${headers.host}`;
    if (!isInterface(asked) || headers.origin !== asked || path !== expectedPath) return false;
    return session.hasCookie(request) && session.isToken(token);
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
    origin: windowOrigin,
    cookie: session.cookie,
    token: session.token,
    issueAddress: () => `${addressOrigin}/?key=${session.issueKey()}`,
    onAddressExpired: (listener) => events.on('address-expired', listener),
    serveDocument: documents.serve,
    serveFramed: documents.serveFramed,
    isDocument: (url) => documents.has(url.replace(/\/$/, '')),
    close() {
      storage.flush();
      server.close();
    },
  };
}
