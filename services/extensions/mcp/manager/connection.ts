// The life of one server's connection: attempts, losses and restarts, and the close. A close takes the connection
// out of the record before it waits for anything, so whatever follows it starts from a clean record.

import { errorMessage, fieldsOf, untilAborted, withinLimit } from '#services/base';
import { PlaintextConsentRequiredError } from '#services/settings';
import { missingApproval } from '../config/approvals';
import { hasGoogleToken, refreshGoogleTokenIfDue } from '../sign-in/google-token';
import { redactMcpAuthError, setAuthStatus } from '../sign-in/status';
import type { McpClient } from './client';
import { findServer, isStopping, type McpServerState, setStatus } from './state';

/** The waits between the three attempts. */
const RETRY_DELAYS = [1000, 3000];
const OPEN_LIMIT_MS = 60_000;
const CLOSE_LIMIT_MS = 5000;
const MAX_RESTARTS = 3;
/** A server that was connected for so long does not count as crashing again and again. */
const STABLE_AFTER_MS = 60_000;
const PROBE_DELAY_MS = 5000;
const PROBE_LIMIT_MS = 10_000;
const REFUSED_SESSION = /\b40[13]\b|unauthor|forbidden/i;
const AUTHORIZATION_REQUIRED = 'Authorization required — reconnect after approving the hosted session.';
const TRANSPORT_NAMES = { stdio: 'stdio', sse: 'SSE', 'streamable-http': 'HTTP' };

/** Never rejects: the outcome is the server's status. */
export async function connectServer(id: string): Promise<void> {
  const server = findServer(id);
  // An attempt would replace the state and the verifier that a pending sign-in waits with.
  if (!server || isStopping() || server.authProvider?.isSignInPending) return;
  if (server.connection || server.status === 'connected') return server.connection;
  // A session that has expired is still open.
  void cleanupServer(server);
  server.connectionAbort = new AbortController();
  const attempt = openServer(server, server.connectionAbort.signal);
  server.connection = attempt;
  await attempt;
  if (server.connection === attempt) server.connection = undefined;
}

/** Sets "disconnected" without telling anybody. Never rejects. */
export async function cleanupServer(server: McpServerState): Promise<void> {
  const { connection, client, closing } = server;
  server.connectionAbort?.abort();
  Object.assign(server, { status: 'disconnected', client: undefined, connection: undefined, tools: [] });
  const ends = Promise.all([client?.closeTransport(), connection, closing]);
  server.closing = withinLimit(CLOSE_LIMIT_MS, undefined, () => ends).catch((error) =>
    console.error(`[mcp] Failed to close ${server.config.id}:`, error),
  );
  await server.closing;
}

async function openServer(server: McpServerState, signal: AbortSignal): Promise<void> {
  const { id, auth, transport } = server.config;
  try {
    const approval = missingApproval(server.config);
    if (approval) return setStatus(server, 'disconnected', `Not approved. Press Reconnect to review the ${approval}.`);
    setStatus(server, 'connecting');
    if (auth === 'google-oauth' && transport !== 'stdio') {
      if (!hasGoogleToken()) return setStatus(server, 'disconnected', 'Google OAuth not configured');
      if (!(await untilAborted(refreshGoogleTokenIfDue(), signal))) throw new Error('Token refresh failed');
    }
    await connectWithRetry(server, signal);
  } catch (error) {
    if (signal.aborted) return;
    const message = describeFailure(error);
    if (auth === 'oauth') setAuthStatus(server, 'error', message);
    setStatus(server, 'error', message);
    console.error(`[mcp] Connection error for ${id}:`, message);
  }
}

async function connectWithRetry(server: McpServerState, signal: AbortSignal): Promise<void> {
  const { McpClient, UnauthorizedError } = await import('./client');
  for (let attempt = 1; ; attempt++) {
    signal.throwIfAborted();
    const client = new McpClient(server, signal);
    try {
      return await connectOnce(server, client, signal);
    } catch (error) {
      signal.throwIfAborted();
      server.client = undefined;
      const failure = client.ending ? new Error(client.ending) : error;
      server.closing = client.closeTransport().catch(() => {});
      // Without a keyring, the sign-in is where the user agrees to store its credentials in the clear.
      if (error instanceof UnauthorizedError || error instanceof PlaintextConsentRequiredError) {
        setAuthStatus(server, 'authorization-required', AUTHORIZATION_REQUIRED);
        return setStatus(server, 'disconnected', AUTHORIZATION_REQUIRED);
      }
      console.warn(`[mcp] Connection attempt ${attempt} for ${server.config.id} failed:`, describeFailure(failure));
      const delayMs = RETRY_DELAYS[attempt - 1];
      if (delayMs === undefined) throw failure;
      await pause(delayMs, signal);
    }
  }
}

async function connectOnce(server: McpServerState, client: McpClient, signal: AbortSignal): Promise<void> {
  const { id, auth } = server.config;
  server.client = client;
  await withinLimit(OPEN_LIMIT_MS, signal, () => client.open());
  const tools = await untilAborted(client.readTools(), signal);
  signal.throwIfAborted();
  if (!client.transport) throw new Error('Connection closed');

  watchConnection(server, client, signal);
  server.tools = tools;
  if (auth !== 'none') setAuthStatus(server, 'connected');
  setStatus(server, 'connected');
  console.log(`[mcp] Connected to ${id} — ${tools.length} tools available`);
}

function watchConnection(server: McpServerState, client: McpClient, signal: AbortSignal): void {
  const { id, transport, auth } = server.config;
  const connectedAt = performance.now();
  const isConnected = () => !signal.aborted && server.status === 'connected';
  let isProbing = false;

  function lose(status: 'disconnected' | 'error', error?: string): void {
    if (performance.now() - connectedAt >= STABLE_AFTER_MS) server.restartCount = 0;
    const restarts = server.restartCount < MAX_RESTARTS;
    void cleanupServer(server);
    setStatus(server, status, restarts ? error : (error ?? client.ending));
    if (!restarts) return;
    const reason = status === 'error' ? '' : ' after close';
    console.warn(`[mcp] Restarting ${id}${reason} (attempt ${++server.restartCount}/${MAX_RESTARTS})`);
    void connectServer(id);
  }

  /** An idle stream that was cut, or one failed request, does not mean that the server is gone. So we ask it. */
  async function probe(message: string): Promise<void> {
    isProbing = true;
    try {
      await pause(PROBE_DELAY_MS, signal);
      await client.ask(client.hasTools ? 'tools/list' : 'ping', undefined, { timeout: PROBE_LIMIT_MS });
    } catch {
      if (isConnected()) lose('error', message);
    }
    isProbing = false;
  }

  client.onclose = () => isConnected() && lose('disconnected');
  client.onTransportError = (error) => {
    if (!isConnected()) return;
    const message = describeFailure(error);
    if (transport === 'streamable-http' && auth === 'oauth' && REFUSED_SESSION.test(message)) {
      setAuthStatus(server, 'expired', 'Hosted MCP session expired; reauthorization required.');
      return setStatus(server, 'error', message);
    }
    console.warn(`[mcp] ${TRANSPORT_NAMES[transport]} error for ${id}:`, message);
    if (transport !== 'stdio' && !isProbing) void probe(message);
  };
}

/** The library keeps the HTTP status, and Node the reason of a failed fetch, out of the message. */
function describeFailure(error: unknown): string {
  const message = errorMessage(error);
  const { code, cause } = fieldsOf(error);
  if (typeof code === 'number' && code >= 400) return redactMcpAuthError(`HTTP ${code}: ${message}`);
  return redactMcpAuthError(cause instanceof Error && cause.message ? `${message}: ${cause.message}` : message);
}

function pause(ms: number, signal: AbortSignal): Promise<void> {
  let timer: NodeJS.Timeout;
  const over = new Promise<void>((resolve) => (timer = setTimeout(resolve, ms)));
  return untilAborted(over, signal).finally(() => clearTimeout(timer));
}
