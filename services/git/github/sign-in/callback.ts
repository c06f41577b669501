// The loopback server to which GitHub sends the user's browser back.

import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { desktop } from '#platform';
import { errorCode, errorMessage } from '#services/base';
import { type OAuthSession, validateOAuthCallback } from '../../oauth/session';

/** Not "localhost", under which the browser may reach another program on ::1. */
const HOST = '127.0.0.1';
const CALLBACK_LIMIT_MS = 120_000;

const page = (heading: string, line: string) =>
  `<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>Oskavel</title>
<body style="font-family: system-ui, sans-serif; text-align: center; margin-top: 25vh"><h1>${heading}</h1><p>${line}</p>`;

const PAGES = {
  success: page('Oskavel connected to GitHub.', 'You can close this tab.'),
  denied: page('Authorization denied.', 'You can close this tab.'),
  'state-mismatch': page('OAuth state mismatch.', 'Close this tab and start the flow again from Oskavel.'),
};

export const callbackAddress = (port?: number) => `http://${HOST}:${port}/callback`;

/** Listens on the first of the ports that is free. */
export async function tryBindCallbackServer(ports: number[]): Promise<{ server: Server; port: number }> {
  for (const port of ports) {
    const server = createServer();
    try {
      await once(server.listen(port, HOST), 'listening');
      return { server, port: (server.address() as AddressInfo).port };
    } catch (cause) {
      if (errorCode(cause) === 'EADDRINUSE') continue;
      throw new Error(`Failed to start OAuth callback server on port ${port}: ${errorMessage(cause)}`, { cause });
    }
  }
  const notes = ports.map((port) => `:${port} in use`).join(', ');
  throw new Error(
    `All OAuth callback ports unavailable (${notes}). Quit any other Oskavel instance and retry. If the problem persists, kill the holding process or restart your machine.`,
  );
}

/** Sends the user's browser to `authorizeAddress`, and waits for the code. The server is closed however that ends. */
export function receiveCode(server: Server, session: OAuthSession, authorizeAddress: string): Promise<string> {
  let timer: NodeJS.Timeout;
  return new Promise<string>((resolve, reject) => {
    const fail = (message: string) => reject(new Error(message));
    timer = setTimeout(fail, CALLBACK_LIMIT_MS, 'GitHub OAuth timeout — no callback received within 2 minutes');

    server.on('request', (request, response) => {
      // Behind a whole origin no target can fail to parse, as "//" would when it is resolved against one.
      const outcome = validateOAuthCallback(new URL(`http://${HOST}/${request.url}`), session);
      if (outcome.kind === 'missing-code') {
        response.writeHead(outcome.httpStatus, { 'Content-Type': 'text/plain' }).end(outcome.reason);
        return;
      }
      // The wait ends only once the page is out, since its end cuts every connection.
      response.on('close', () => {
        if (outcome.kind === 'success') resolve(outcome.code);
        else fail(outcome.kind === 'denied' ? `OAuth denied: ${outcome.reason}` : outcome.reason);
      });
      const status = outcome.kind === 'success' ? 200 : outcome.httpStatus;
      response.writeHead(status, { 'Content-Type': 'text/html', Connection: 'close' }).end(PAGES[outcome.kind]);
    });

    const opening = desktop().opener.url(authorizeAddress);
    opening.catch((error) => fail(`Failed to open browser for GitHub OAuth: ${errorMessage(error)}`));
  }).finally(() => {
    clearTimeout(timer);
    server.close().closeAllConnections();
  });
}
