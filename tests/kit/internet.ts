// A server on the loopback address that plays the whole internet for the web tools and for research. The guard
// stays in force: only the resolver and the HTTP client behind it are replaced.
//
//   const internet = useInternet();
//   internet.serve('https://example.org/', '<title>Hello</title>');
//   await view.inBackEnd(connectToInternet, internet.origin);   // for the built program; `probe` takes it too

import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { afterEach, beforeEach } from 'vitest';
import type { Fields } from '#bridge';
import { errorMessage, type NativeTool, type ToolCallContext } from '#services/base';
import { type Network, network } from '#services/web';

interface WebRequest {
  url: string;
  method: string;
  headers: IncomingHttpHeaders;
  body: Buffer<ArrayBuffer>;
}

/** A text is sent as HTML, a record or list as JSON. A function writes the response itself. */
export type WebAnswer = string | Fields | unknown[] | ((response: ServerResponse, request: WebRequest) => unknown);

export function status(code: number, body: string | Buffer = '', headers: Record<string, string> = {}): WebAnswer {
  return (response) => response.writeHead(code, headers).end(body);
}

export const redirect = (location: string) => status(302, '', { location });

/** Gives every test of the file a fresh internet, and connects this process to it. Unknown addresses answer 404. */
export function useInternet() {
  const real = { ...network };
  const current = {} as Awaited<ReturnType<typeof startInternet>>;
  beforeEach(async () => {
    Object.assign(current, await startInternet());
    connectToInternet({ webNetwork: network }, current.origin);
  });
  afterEach(() => {
    Object.assign(network, real);
    current.close();
  });
  return current;
}

/** Captures nothing, so that it can be sent into a running program. Every name resolves to a public address. */
export function connectToInternet({ webNetwork }: { webNetwork: Network }, origin: string): void {
  webNetwork.lookup = async () => [{ address: '203.0.113.5', family: 4 }];
  webNetwork.fetch = (url, init) => fetch(`${origin}/${encodeURIComponent(url)}`, { ...init, redirect: 'manual' });
}

export async function startInternet() {
  const requests: WebRequest[] = [];
  const routes: { prefix: string; answer: WebAnswer }[] = [];
  const server = createServer(async (incoming, response) => {
    const body = await buffer(incoming).catch(() => null);
    if (!body) return;
    const url = decodeURIComponent(incoming.url!.slice(1));
    const request = { url, method: incoming.method!, headers: incoming.headers, body: Buffer.from(body) };
    requests.push(request);
    const answer = routes.find(({ prefix }) => url.startsWith(prefix))?.answer ?? status(404);
    if (typeof answer === 'function') answer(response, request);
    else if (typeof answer === 'string') response.setHeader('content-type', 'text/html').end(answer);
    else response.setHeader('content-type', 'application/json').end(JSON.stringify(answer));
  });
  // Closing an idle connection could cross the client's next request on it.
  server.keepAliveTimeout = 0;
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    /** Answers the addresses that begin with `prefix`. A later call goes before an earlier one. */
    serve: (prefix: string, answer: WebAnswer) => void routes.unshift({ prefix, answer }),
    close: () => server.close().closeAllConnections(),
  };
}

/** Calls a tool's handler, and answers the text that the model would read. */
export async function answerOf(tool: NativeTool, args: Fields, context: ToolCallContext = {}): Promise<string> {
  const answer = await tool.handler(args, context).catch((error) => `Error: ${errorMessage(error)}`);
  return typeof answer === 'string' ? answer : answer.result;
}
