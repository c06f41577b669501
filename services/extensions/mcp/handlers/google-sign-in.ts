import { desktop } from '#platform';
import { errorMessage } from '#services/base';
import { createOAuthSession, type OAuthCallbackOutcome, validateOAuthCallback } from '#services/git';
import { reconnect } from '../manager/servers';
import { findServer, managerState } from '../manager/state';
import { googleClient, requestGoogleTokens, storeGoogleTokens } from '../sign-in/google-token';
import { awaitCallback, type CallbackReply } from './callback-server';

const AUTHORIZATION_ENDPOINT = 'https://accounts.google.com/o/oauth2/v2/auth';
const REDIRECT_PORT = 9876;
const REDIRECT_URI = `http://localhost:${REDIRECT_PORT}`;
const SCOPES = 'https://mail.google.com/ https://www.googleapis.com/auth/drive';
const CALLBACK_LIMIT_MS = 120_000;

export async function setupGoogleOAuth(): Promise<void> {
  const client = googleClient();
  if (!client) throw new Error('Google client credentials not configured. Save client_id and client_secret first.');
  const code = await visitBrowser(client.client_id);
  const response = await requestGoogleTokens({
    code,
    ...client,
    redirect_uri: REDIRECT_URI,
    grant_type: 'authorization_code',
  });
  if (!response.ok) throw new Error(`Token exchange failed (${response.status}): ${await response.text()}`);
  await storeGoogleTokens(response);

  console.log('[oauth] Tokens stored. Connecting Google MCP servers...');
  const results: string[] = [];
  for (const id of ['gmail', 'drive']) {
    const outcome = () => findServer(id)?.error ?? findServer(id)?.status ?? 'not configured';
    results.push(`${id}: ${await reconnect(id).then(outcome, errorMessage)}`);
  }
  console.log('[oauth] Connection results:', results.join(', '));
}

function visitBrowser(clientId: string): Promise<string> {
  const session = createOAuthSession();
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: REDIRECT_URI,
    response_type: 'code',
    scope: SCOPES,
    access_type: 'offline',
    prompt: 'consent',
    state: session.state,
  });
  return awaitCallback({
    port: REDIRECT_PORT,
    limitMs: CALLBACK_LIMIT_MS,
    signal: managerState().lifetime.signal,
    startFailure: 'Failed to start OAuth server',
    onListening: () => desktop().opener.url(`${AUTHORIZATION_ENDPOINT}?${query}`),
    onTimeout: () => new Error('OAuth timeout — no callback received within 2 minutes'),
    judge: (request) => replyTo(validateOAuthCallback(request, session)),
  });
}

function replyTo(callback: OAuthCallbackOutcome): CallbackReply {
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
      return {
        status: 200,
        body: ['Oskavel connected!', 'You can close this tab and return to the app.'],
        outcome: callback.code,
      };
  }
}
