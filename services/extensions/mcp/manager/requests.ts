import type { RequestOptions } from '@modelcontextprotocol/sdk/shared/protocol.js';
import { MAX_TIMER_MS } from '#services/base';
import { readSetting } from '#services/settings';
import type { McpClient } from './client';
import { findServer, type McpServerState } from './state';

const MIN_MCP_CALL_TIMEOUT_MS = 5000;
/** The protocol library's own, which holds when the setting is 0. */
const CLIENT_TIMEOUT_MS = 60_000;

export function readMcpCallTimeoutMs(): number {
  const setting = readSetting('mcpCallTimeoutMs');
  return setting <= 0 ? 0 : Math.min(Math.max(setting, MIN_MCP_CALL_TIMEOUT_MS), MAX_TIMER_MS);
}

export function requireConnected(serverId: string): { server: McpServerState; client: McpClient } {
  const server = findServer(serverId);
  if (!server?.client || server.status !== 'connected') throw new Error(`MCP server '${serverId}' is not connected`);
  return { server, client: server.client };
}

/**
 * Runs a request under the time-out of the settings, which every progress notice restarts. The clock is ours: the
 * library's cannot wait for the user, and reports a cancelled request as one that timed out.
 */
export async function withinCallTimeout<Answer>(
  server: McpServerState,
  signal: AbortSignal | undefined,
  timeoutError: (timeoutMs: number) => Error,
  send: (options: RequestOptions) => Promise<Answer>,
): Promise<Answer> {
  signal?.throwIfAborted();
  const timeoutMs = readMcpCallTimeoutMs() || CLIENT_TIMEOUT_MS;
  const stop = new AbortController();
  const cancel = () => stop.abort(signal?.reason);
  const clock = setTimeout(() => server.openQuestions === 0 && stop.abort(timeoutError(timeoutMs)), timeoutMs);
  server.clocks.add(clock);
  signal?.addEventListener('abort', cancel);
  try {
    return await send({ signal: stop.signal, timeout: MAX_TIMER_MS, onprogress: () => clock.refresh() });
  } catch (error) {
    stop.signal.throwIfAborted();
    throw error;
  } finally {
    clearTimeout(clock);
    server.clocks.delete(clock);
    signal?.removeEventListener('abort', cancel);
  }
}

/** No request of the server times out while `ask` waits for the user. Afterwards each has its full time again. */
export async function withClocksStopped<Answer>(server: McpServerState, ask: () => Promise<Answer>): Promise<Answer> {
  server.openQuestions++;
  try {
    return await ask();
  } finally {
    server.openQuestions--;
    for (const clock of server.clocks) clock.refresh();
  }
}
