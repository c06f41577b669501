import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import type { FetchLike, Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { googleTokenForRequest } from '../sign-in/google-token';
import { providerOf } from '../sign-in/provider';
import type { McpServerState } from './state';
import { StdioTransport } from './stdio-transport';

const reconnectionOptions = {
  initialReconnectionDelay: 1000,
  reconnectionDelayGrowFactor: 1.5,
  maxReconnectionDelay: 30_000,
  maxRetries: 2,
};

/** `ending` tells why a local server's process ended. */
export function createTransport(server: McpServerState, signal: AbortSignal): Transport & { ending?: string } {
  const { transport, auth, url = '' } = server.config;
  if (transport === 'stdio') return new StdioTransport(server.config);

  // Both transports stay within the entry's origin, also when they are redirected.
  const send: FetchLike = async (address, init) => {
    signal.throwIfAborted();
    const headers = new Headers(init?.headers);
    if (auth === 'google-oauth') headers.set('Authorization', `Bearer ${await googleTokenForRequest()}`);
    // The requests of the library's sign-in steps have no signal of their own.
    return fetch(address, { ...init, headers, signal: init?.signal ?? signal });
  };
  const options = { fetch: send, authProvider: auth === 'oauth' ? providerOf(server) : undefined };
  if (transport === 'sse') return new SSEClientTransport(new URL(url), options);
  return new StreamableHTTPClientTransport(new URL(url), { ...options, reconnectionOptions });
}
