// The loopback server that the browser returns to at the end of a sign-in.

import { once } from 'node:events';
import { createServer } from 'node:http';
import { errorMessage, untilAborted } from '#services/base';

export interface CallbackReply {
  status: number;
  /** A page's heading and its one line, or a plain text. */
  body?: [heading: string, line: string] | string;
  /** The authorization code, or why there is none. Without it the server goes on waiting. */
  outcome?: string | Error;
}

interface CallbackOptions {
  port: number;
  limitMs: number;
  signal: AbortSignal;
  /** What stands before the reason when the port cannot be had. */
  startFailure: string;
  onListening(): Promise<void>;
  /** Answers the failure. */
  onTimeout(): Error;
  judge(request: URL): CallbackReply;
}

/** Resolves with the authorization code. However it ends, the port is free again by then. */
export async function awaitCallback(options: CallbackOptions): Promise<string> {
  const { port, limitMs, signal, startFailure, onListening, onTimeout, judge } = options;
  signal.throwIfAborted();
  const server = createServer().listen(port, '127.0.0.1');
  await once(server, 'listening').catch((error) => {
    throw new Error(`${startFailure}: ${errorMessage(error)}`);
  });

  let timer: NodeJS.Timeout | undefined;
  const decided = new Promise<string>((resolve, reject) => {
    timer = setTimeout(() => reject(onTimeout()), limitMs);
    server.on('request', (request, response) => {
      const address = `http://127.0.0.1${request.url}`;
      const {
        status,
        body = '',
        outcome,
      }: CallbackReply = URL.canParse(address) ? judge(new URL(address)) : { status: 404 };
      const type = typeof body === 'string' ? 'text/plain' : 'text/html';
      // Only once the page is on its way, since the server closes then.
      if (outcome) response.on('close', () => (outcome instanceof Error ? reject(outcome) : resolve(outcome)));
      response.writeHead(status, { 'Content-Type': `${type}; charset=utf-8`, Connection: 'close' });
      response.end(typeof body === 'string' ? body : page(...body));
    });
    onListening().catch(reject);
  });
  try {
    return await untilAborted(decided, signal);
  } finally {
    clearTimeout(timer);
    server.close().closeAllConnections();
    await once(server, 'close');
  }
}

/** Both texts are the program's own: nothing of the request is shown. */
function page(heading: string, line: string): string {
  const style = 'color-scheme: light dark; font-family: system-ui; text-align: center; margin-top: 30vh';
  return `<!doctype html><html lang="en" style="${style}"><title>Oskavel</title><h2>${heading}</h2><p>${line}</p></html>`;
}
