/*
 * Signs the user in to a hosted server through the browser, one sign-in at a time. A new call
 * aborts the one before, waits until it has ended, then asks the user, opens the authorization
 * page, waits for the code and completes the authorization. One signal goes through these steps
 * and fires for a newer sign-in or at the end of the manager's lifetime. Whatever the outcome, the
 * provider is told that the sign-in is over.
 */
import type { McpAuthSnapshot } from '#bridge';
import { desktop, perRun } from '#platform';
import { errorMessage, untilAborted } from '#services/base';
import { awaitCallback, type CallbackReply, listenForCallback } from '#services/git';
import { managerState } from '../manager/state';
import { beginHostedAuthorization, completeHostedAuthorization, requireHostedOAuthState } from '../sign-in/hosted';
import {
  MCP_OAUTH_CALLBACK_PATH,
  MCP_OAUTH_CALLBACK_PORT,
  type McpAuthorizationRequest,
  type McpHostedOAuthProvider,
} from '../sign-in/provider';
import { getAuthStatus } from '../sign-in/status';
import { confirm } from './confirm';

const CALLBACK_LIMIT_MS = 300_000;
const CANCELLED = 'Hosted MCP authorization cancelled by user.';

/**
 * "stop" belongs to the newest sign-in, and "ended" settles once that one has finished. It starts
 * resolved, so the first sign-in waits for nothing.
 */
const latest = perRun(() => ({ stop: new AbortController(), ended: Promise.resolve() as Promise<unknown> }));

/** All servers share the callback's port, so a new sign-in first ends the one that waits. */
export async function reauthorize(serverId: string): Promise<McpAuthSnapshot> {
  // Comes before the abort: if this throws, the sign-in that is waiting goes on undisturbed.
  const { provider } = requireHostedOAuthState(serverId);
  const signIns = latest();
  signIns.stop.abort(new Error(CANCELLED));
  signIns.stop = new AbortController();
  const signal = AbortSignal.any([signIns.stop.signal, managerState().lifetime.signal]);
  // Queued behind the previous end, so the port and the provider's pending state are released
  // first. With A waiting, B aborts A and starts after A's endSignIn. If C arrives meanwhile, B is
  // aborted too and C waits for B.
  const signingIn = signIns.ended.then(() => signIn(provider, signal).finally(() => provider.endSignIn()));
  // The stored promise must not reject, or one failed sign-in would block those after it. The
  // caller still gets the failure from signingIn.
  signIns.ended = signingIn.catch(() => {});
  await signingIn;
  return getAuthStatus(serverId);
}

async function signIn(provider: McpHostedOAuthProvider, signal: AbortSignal): Promise<void> {
  const { serverId } = provider;
  // A sign-in that was replaced while still in the queue ends here, before it sends a request or
  // asks anything.
  signal.throwIfAborted();
  const request = await beginHostedAuthorization(serverId, signal);
  // The address comes out of the authorization request, so its scheme is checked and its host
  // shown before anything opens.
  const { protocol, hostname } = new URL(request.authorizationUrl);
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error('Hosted MCP authorization URL must use HTTP(S)');
  const question = {
    type: 'warning',
    title: 'Authorize hosted connector?',
    message: `Open ${hostname} to authorize "${serverId}"?`,
    detail:
      'The connector controls the requested permissions. Oskavel stores resulting tokens in the encrypted keychain and never sends them to the model.',
    goOn: 'Continue',
  } as const;
  // An abort ends the wait even while the question is unanswered, so a newer sign-in need not wait
  // for the user.
  await untilAborted(confirm(question, CANCELLED), signal);
  const code = await visitBrowser(provider, request, signal);
  await completeHostedAuthorization(serverId, { code, state: request.state }, signal);
}

async function visitBrowser(
  provider: McpHostedOAuthProvider,
  { authorizationUrl, state }: McpAuthorizationRequest,
  signal: AbortSignal,
): Promise<string> {
  // Listens before the browser opens, since a user who is already signed in may be sent back at
  // once.
  const server = await listenForCallback(MCP_OAUTH_CALLBACK_PORT, 'Failed to start hosted MCP OAuth callback');
  try {
    return await awaitCallback(server, {
      limitMs: CALLBACK_LIMIT_MS,
      timeout: new NotGrantedError('Hosted MCP OAuth timeout — no callback received within 5 minutes'),
      signal,
      openBrowser: () =>
        desktop()
          .opener.url(authorizationUrl)
          .catch((error) => {
            throw new Error(`Failed to open hosted MCP authorization page: ${errorMessage(error)}`);
          }),
      judge: (request) => judgeCallback(request, state),
    });
  } catch (error) {
    // Only a denial or a timeout drops the client registration. A state mismatch, an omitted code,
    // an abort or a browser that fails to open keeps it.
    if (error instanceof NotGrantedError) provider.invalidateCredentials('client');
    throw error;
  }
}

/** How a sign-in ends when the server has purged our client registration. So the next one registers anew. */
class NotGrantedError extends Error {}

function judgeCallback({ pathname, searchParams }: URL, state: string): CallbackReply {
  // Browsers also ask for things like /favicon.ico. Such a request gets a reply without an
  // outcome, so it neither grants nor fails the sign-in.
  if (pathname !== MCP_OAUTH_CALLBACK_PATH) return { status: 404 };
  const failed = (outcome: Error): CallbackReply => ({
    status: 400,
    body: ['Authorization failed.', 'Return to Oskavel for details.'],
    outcome,
  });
  const [error, code] = [searchParams.get('error'), searchParams.get('code')];
  if (error) return failed(new NotGrantedError(`Hosted MCP OAuth denied: ${error}`));
  if (!code) return failed(new Error('OAuth callback omitted code'));
  // A code that belongs to another authorization request carries another state and is not
  // accepted.
  if (searchParams.get('state') !== state) return failed(new Error('MCP OAuth callback state mismatch'));
  return {
    status: 200,
    body: ['Connector authorized.', 'You can close this tab and return to Oskavel.'],
    outcome: code,
  };
}
