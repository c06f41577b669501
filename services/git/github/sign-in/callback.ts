// GitHub sends the user's browser back to a loopback server.

import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { desktop } from '#platform';
import { errorCode, errorMessage } from '#services/base';
import { awaitCallback, CALLBACK_HOST, listenForCallback, replyToCallback } from '../../oauth/callback-server';
import type { OAuthSession } from '../../oauth/session';

const CALLBACK_LIMIT_MS = 120_000;

export const callbackAddress = (port?: number) => `http://${CALLBACK_HOST}:${port}/callback`;

/** Listens on the first of the ports that is free. */
export async function tryBindCallbackServer(ports: number[]): Promise<{ server: Server; port: number }> {
  for (const port of ports) {
    try {
      const server = await listenForCallback(port, `Failed to start OAuth callback server on port ${port}`);
      return { server, port: (server.address() as AddressInfo).port };
    } catch (error) {
      if (errorCode((error as Error).cause) !== 'EADDRINUSE') throw error;
    }
  }
  const notes = ports.map((port) => `:${port} in use`).join(', ');
  throw new Error(
    `All OAuth callback ports unavailable (${notes}). Quit any other Oskavel instance and retry. If the problem persists, kill the holding process or restart your machine.`,
  );
}

/** Sends the user's browser to `authorizeAddress`, and waits for the code. The server is closed however that ends. */
export function receiveCode(server: Server, session: OAuthSession, authorizeAddress: string): Promise<string> {
  return awaitCallback(server, {
    limitMs: CALLBACK_LIMIT_MS,
    timeout: new Error('GitHub OAuth timeout — no callback received within 2 minutes'),
    openBrowser: () =>
      desktop()
        .opener.url(authorizeAddress)
        .catch((error) => {
          throw new Error(`Failed to open browser for GitHub OAuth: ${errorMessage(error)}`);
        }),
    judge: (request) => replyToCallback(request, session, ['Oskavel connected to GitHub.', 'You can close this tab.']),
  });
}
