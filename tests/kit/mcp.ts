// Fake MCP servers: local ones as entries of the server list, and a hosted one. Benchmarks use them too, so this
// file knows nothing of the test runner.

import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import type { Fields, McpServerConfig } from '#bridge';
import { createAuthorizationServer } from './fakes/authorization-server';
import { createMcpServer } from './fakes/mcp-server.js';
import { writeFiles } from './temp';

/**
 * A tool that has no entry in `results` follows the arguments of its call: `result`, `bytes` (a text of that size),
 * `notify` (a list of notifications), `progress`, `hang` or `elicit`. Without any it answers its pid and its folder.
 */
export interface McpScript {
  /** Names, or whole descriptions. One tool "work" by default. */
  tools?: (string | Fields)[];
  pageSize?: number;
  results?: Record<string, Fields>;
  /** How many it lists. Without this it offers no resources. */
  resources?: number;
  /** By URI. Any other reads as one text. */
  contents?: Record<string, Fields[]>;
  /** Only "silent" works for a hosted server too. */
  fault?: 'silent' | 'chatty' | 'crashing';
  /** Every local server that starts adds its process id to this file. */
  pidFile?: string;
}

export function localServer(id: string, script: McpScript = {}): McpServerConfig {
  const args = [join(import.meta.dirname, 'fakes', 'mcp-server.js'), JSON.stringify(script)];
  return { id, name: id, transport: 'stdio', command: process.execPath, args, auth: 'none', enabled: true };
}

export function writeServerList(userData: string, servers: McpServerConfig[]): void {
  writeFiles(userData, { 'mcp-servers.json': JSON.stringify(servers) });
}

export type HostedServer = Awaited<ReturnType<typeof startHostedServer>>;

/** Serves SSE and streamable HTTP. With the auth "oauth" it demands a token of its own authorization server. */
export async function startHostedServer(script: McpScript = {}, auth: McpServerConfig['auth'] = 'none') {
  const receive = createMcpServer(script);
  const authorization = createAuthorizationServer();
  const requests: { method?: string; token?: string }[] = [];
  /** The HTTP statuses with which the next messages are refused. */
  const refusals: number[] = [];
  let stream: ServerResponse;
  const sendOn = (response: ServerResponse) => (message: object) =>
    response.write(`data: ${JSON.stringify(message)}\n\n`);
  const openStream = (response: ServerResponse) => response.writeHead(200, { 'Content-Type': 'text/event-stream' });

  const server = createServer(async (request, response) => {
    const [url, body] = [new URL(request.url!, origin), await text(request).catch(() => '')];
    const own = authorization.answer(url, body);
    if (own) {
      const headers = own.location ? { Location: own.location } : { 'Content-Type': 'application/json' };
      return response.writeHead(own.status, headers).end(JSON.stringify(own.json));
    }
    const message = body ? JSON.parse(body) : undefined;
    const token = request.headers.authorization?.replace('Bearer ', '');
    requests.push({ method: message?.method, token });
    if (auth === 'oauth' && !authorization.tokens.has(token!)) return response.writeHead(401).end();
    if (url.pathname === '/sse') {
      stream = openStream(response);
      return stream.write(script.fault === 'silent' ? ': nothing\n\n' : 'event: endpoint\ndata: /messages\n\n');
    }
    // Like many real servers, it has no optional event stream and says so with the wrong status.
    if (!message) return response.writeHead(404).end();
    if (refusals.length > 0) return response.writeHead(refusals.shift()!).end();
    const isAnsweredHere = url.pathname === '/mcp' && message.method && message.id !== undefined;
    if (!isAnsweredHere) response.writeHead(202).end();
    await receive(message, sendOn(isAnsweredHere ? openStream(response) : stream));
    response.end();
  });
  // Closing an idle connection could cross a request on a slow machine.
  server.keepAliveTimeout = 0;
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const origin: string = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    requests,
    refusals,
    authorization,
    entry(id: string, transport: 'sse' | 'streamable-http' = 'streamable-http'): McpServerConfig {
      return { id, name: id, transport, url: `${origin}/${transport === 'sse' ? 'sse' : 'mcp'}`, auth, enabled: true };
    },
    close: () => server.close().closeAllConnections(),
  };
}
