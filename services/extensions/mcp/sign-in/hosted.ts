// The two halves of a hosted server's OAuth sign-in. The user's visit to the browser lies between them.

import { errorMessage, untilAborted, withinLimit } from '#services/base';
import { cleanupServer, connectServer } from '../manager/connection';
import { type McpServerState, managerState, requireServer } from '../manager/state';
import { type McpAuthorizationRequest, type McpHostedOAuthProvider, providerOf } from './provider';
import { redactMcpAuthError, setAuthStatus } from './status';

/**
 * Holds for one `authorize` step, not for the time that the user spends in the browser.
 */
const STEP_LIMIT_MS = 60_000;

/**
 * Brought back by the browser. The code is used only after the state has matched.
 */
interface McpAuthorizationCallback {
  code: string;
  state: string;
}

/** The server stays disconnected until the sign-in is completed, or ended with the provider's `endSignIn`. */
export async function beginHostedAuthorization(
  serverId: string,
  signal = managerState().lifetime.signal,
): Promise<McpAuthorizationRequest> {
  const { server, provider } = requireHostedOAuthState(serverId);
  provider.isSignInPending = true;
  return recordingFailure(server, async () => {
    await cleanupServer(server);
    // The client registration is kept for reuse. A refresh token left in place could let the
    // library renew the tokens without asking the user, and the outcome would not be `REDIRECT`.
    provider.invalidateCredentials('tokens');
    setAuthStatus(server, 'authorizing');
    const outcome = await authorize(provider, signal);
    if (outcome !== 'REDIRECT') throw new Error(`MCP server '${serverId}' did not request user authorization`);
    const request = provider.takeAuthorizationRequest();
    setAuthStatus(server, 'authorization-required');
    return request;
  });
}

export async function completeHostedAuthorization(
  serverId: string,
  { code, state }: McpAuthorizationCallback,
  signal = managerState().lifetime.signal,
): Promise<void> {
  const { server, provider } = requireHostedOAuthState(serverId);
  // Stands outside `recordingFailure`, so a wrong state throws without changing the status or
  // ending the sign-in here.
  provider.validateCallbackState(state);
  setAuthStatus(server, 'authorizing');
  await recordingFailure(server, async () => {
    const outcome = await authorize(provider, signal, code);
    if (outcome !== 'AUTHORIZED') throw new Error(`MCP server '${serverId}' authorization did not complete`);
    // Comes before the reconnect, as a pending sign-in keeps the server disconnected.
    provider.endSignIn();
    await untilAborted(connectServer(serverId), signal);
    // That `connectServer` returns is no proof of a connection, so the status decides.
    if (server.status === 'connected') return;
    throw new Error(server.error ?? `MCP server '${serverId}' did not reconnect after authorization`);
  });
}

export function requireHostedOAuthState(serverId: string) {
  const server = requireServer(serverId);
  const { auth, url } = server.config;
  if (auth !== 'oauth' || !url) throw new Error(`MCP server '${serverId}' is not configured for hosted OAuth`);
  return { server, provider: providerOf(server) };
}

async function authorize(provider: McpHostedOAuthProvider, signal: AbortSignal, authorizationCode?: string) {
  const { auth } = await import('../manager/client');
  return withinLimit(STEP_LIMIT_MS, signal, (signal) =>
    auth(provider, {
      serverUrl: provider.serverUrl,
      authorizationCode,
      // Puts the step's signal on each request of the library, so an abort also stops the one in
      // flight.
      fetchFn: (url, init) => fetch(url, { ...init, signal }),
    }),
  );
}

/**
 * Runs one half of the sign-in. On failure it scrubs the message first, because the status and the
 * new error both show it, then ends the sign-in so that the next one starts afresh.
 */
async function recordingFailure<Result>(server: McpServerState, step: () => Promise<Result>): Promise<Result> {
  try {
    return await step();
  } catch (cause) {
    const message = redactMcpAuthError(errorMessage(cause));
    server.authProvider?.endSignIn();
    setAuthStatus(server, 'error', message);
    throw new Error(message, { cause });
  }
}
