// The loopback server that the browser returns to at the end of a sign-in, whoever the provider is.

import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import { errorMessage, untilAborted } from '#services/base';
import { type OAuthSession, validateOAuthCallback } from './session';

/** Not "localhost", under which the browser may reach another program on ::1. */
export const CALLBACK_HOST = '127.0.0.1';

/** Both texts are the program's own: nothing of the request is shown. */
type Page = [heading: string, line: string];

export interface CallbackReply {
  status: number;
  /** A page, or a plain text. */
  body?: Page | string;
  /** The authorization code, or why there is none. Without it the server goes on waiting. */
  outcome?: string | Error;
}

interface CallbackWait {
  limitMs: number;
  /** The failure when the time is up. */
  timeout: Error;
  signal?: AbortSignal;
  openBrowser(): Promise<void>;
  judge(request: URL): CallbackReply;
}

/** When the port cannot be had, `failure` stands before the reason, and the system's error is the cause. */
export async function listenForCallback(port: number, failure: string): Promise<Server> {
  const server = createServer().listen(port, CALLBACK_HOST);
  await once(server, 'listening').catch((cause) => {
    throw new Error(`${failure}: ${errorMessage(cause)}`, { cause });
  });
  return server;
}

/** Resolves with the authorization code. However it ends, the port is free again by then. */
export async function awaitCallback(server: Server, wait: CallbackWait): Promise<string> {
  const { limitMs, timeout, signal, openBrowser, judge } = wait;
  let timer: NodeJS.Timeout | undefined;
  const decided = new Promise<string>((resolve, reject) => {
    signal?.throwIfAborted();
    timer = setTimeout(reject, limitMs, timeout);
    server.on('request', (request, response) => {
      const address = `http://${CALLBACK_HOST}${request.url}`;
      const reply: CallbackReply = URL.canParse(address) ? judge(new URL(address)) : { status: 404 };
      const { status, body = '', outcome } = reply;
      const type = typeof body === 'string' ? 'text/plain' : 'text/html';
      // The wait ends only once the page is out, since its end cuts every connection.
      if (outcome) response.on('close', () => (outcome instanceof Error ? reject(outcome) : resolve(outcome)));
      response.writeHead(status, { 'Content-Type': `${type}; charset=utf-8`, Connection: 'close' });
      response.end(typeof body === 'string' ? body : htmlOf(body));
    });
    openBrowser().catch(reject);
  });
  try {
    return await (signal ? untilAborted(decided, signal) : decided);
  } finally {
    clearTimeout(timer);
    server.close().closeAllConnections();
    await once(server, 'close');
  }
}

/** The reply of a sign-in that takes its callback on any path, and waits on after a request without a code. */
export function replyToCallback(request: URL, session: OAuthSession, success: Page): CallbackReply {
  const callback = validateOAuthCallback(request, session);
  switch (callback.kind) {
    case 'missing-code':
      return { status: callback.httpStatus, body: callback.reason };
    case 'denied':
      return {
        status: callback.httpStatus,
        body: ['Authorization denied.', 'You can close this tab.'],
        outcome: new Error(`OAuth denied: ${callback.reason}`),
      };
    case 'state-mismatch':
      return {
        status: callback.httpStatus,
        body: ['OAuth state mismatch.', 'Close this tab and start the flow again from Oskavel.'],
        outcome: new Error(callback.reason),
      };
    case 'success':
      return { status: 200, body: success, outcome: callback.code };
  }
}

function htmlOf([heading, line]: Page): string {
  const style = 'color-scheme: light dark; font-family: system-ui; text-align: center; margin-top: 30vh';
  return `<!doctype html><html lang="en" style="${style}"><title>Oskavel</title><h1>${heading}</h1><p>${line}</p></html>`;
}
