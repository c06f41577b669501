/*
 * Works out how a configured MCP server stands with its sign-in and announces changes to it.
 * `setAuthStatus` stores a status and cleaned error on the server state, then tells callbacks, the
 * bridge and the event record. `getAuthStatus` stores nothing: it resolves a status from config,
 * connection, stored status and tokens, in that order. Both build their snapshot through
 * `snapshotOf`.
 */
import { type McpAuthSnapshot, type McpAuthStatus, mcp } from '#bridge';
import { cutText, push } from '#services/base';
import { callEach, type McpServerState, managerState, recordServerEvent, requireServer } from '../manager/state';
import { googleTokenExpiresWithin, hasGoogleToken } from './google-token';
import { providerOf } from './provider';

const MAX_ERROR_CHARS = 1000;

export function redactMcpAuthError(text: string): string {
  const scrubbed = text
    .replace(/\bBearer\s+\S+/gi, 'Bearer [REDACTED]')
    .replace(/([?&](?:code|access_token|refresh_token|client_secret)=)[^&\s]*/gi, '$1[REDACTED]');
  // Cut after the replacements, so that the limit applies to the text with its placeholders in it.
  return cutText(scrubbed, MAX_ERROR_CHARS);
}

export function setAuthStatus(server: McpServerState, status: McpAuthStatus, error?: string): void {
  server.authStatus = status;
  // Must be set before `snapshotOf` reads it. A call without an error also clears the one left by
  // an earlier status.
  server.authError = error && redactMcpAuthError(error);
  const snapshot = snapshotOf(server, status);
  callEach(managerState().callbacks.authStatus, snapshot);
  push(mcp.onAuthStatusChanged, snapshot);
  recordServerEvent('mcp.session.status', { serverId: server.config.id, status });
}

export function getAuthStatus(serverId: string): McpAuthSnapshot {
  const server = requireServer(serverId);
  return snapshotOf(server, resolveAuthStatus(server));
}

export function resolveAuthStatus(server: McpServerState): McpAuthStatus {
  const { auth } = server.config;
  if (auth === 'none') return 'not-required';
  if (server.status === 'connected') return 'connected';
  if (server.authStatus) return server.authStatus;
  // For Google, a token whose expiry is unknown counts as expired, while no token at all means
  // signed out.
  const isExpired =
    auth === 'oauth' ? providerOf(server).tokensExpired() : hasGoogleToken() && (googleTokenExpiresWithin(0) ?? true);
  return isExpired ? 'expired' : 'signed-out';
}

function snapshotOf({ config, authError }: McpServerState, status: McpAuthStatus): McpAuthSnapshot {
  return { serverId: config.id, status, ...(authError && { error: authError }) };
}
