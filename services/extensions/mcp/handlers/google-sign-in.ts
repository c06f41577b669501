/*
 * Runs the Google sign-in with an authorization code: a browser visit returns the code to a local
 * port, the code is exchanged for tokens, and the tokens are stored before the Gmail and Drive
 * servers reconnect one after the other. A failure up to the storing rejects the call. A failed
 * reconnect only ends up in the logged result line.
 */
import { desktop } from '#platform';
import { errorMessage } from '#services/base';
import { awaitCallback, createOAuthSession, listenForCallback, replyToCallback } from '#services/git';
import { reconnect } from '../manager/servers';
import { findServer, managerState } from '../manager/state';
import { googleClient, requestGoogleTokens, storeGoogleTokens } from '../sign-in/google-token';

const AUTHORIZATION_ENDPOINT = 'https://accounts.google.com/o/oauth2/v2/auth';
const REDIRECT_PORT = 9876;
const REDIRECT_URI = `http://localhost:${REDIRECT_PORT}`;
const SCOPES = 'https://mail.google.com/ https://www.googleapis.com/auth/drive';
const CALLBACK_LIMIT_MS = 120_000;

export async function setupGoogleOAuth(): Promise<void> {
  const client = googleClient();
  if (!client) throw new Error('Google client credentials not configured. Save client_id and client_secret first.');
  const code = await visitBrowser(client.client_id);
  // Google compares this redirect_uri with the one from the authorization request, so both must
  // come from the same constant.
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
    // A function, so that the state is read after the reconnect has settled. An error wins over
    // the status: a server without one gives "gmail: connected".
    const outcome = () => findServer(id)?.error ?? findServer(id)?.status ?? 'not configured';
    results.push(`${id}: ${await reconnect(id).then(outcome, errorMessage)}`);
  }
  console.log('[oauth] Connection results:', results.join(', '));
}

async function visitBrowser(clientId: string): Promise<string> {
  const session = createOAuthSession();
  // Google issues a refresh token only for offline access, and the forced consent makes it issue
  // one again to a user who has agreed before.
  const query = new URLSearchParams({
    client_id: clientId,
    redirect_uri: REDIRECT_URI,
    response_type: 'code',
    scope: SCOPES,
    access_type: 'offline',
    prompt: 'consent',
    state: session.state,
  });
  // The listener is awaited as an argument, so the port is open before the browser can be sent
  // back to it.
  return awaitCallback(await listenForCallback(REDIRECT_PORT, 'Failed to start OAuth server'), {
    limitMs: CALLBACK_LIMIT_MS,
    timeout: new Error('OAuth timeout — no callback received within 2 minutes'),
    signal: managerState().lifetime.signal,
    openBrowser: () => desktop().opener.url(`${AUTHORIZATION_ENDPOINT}?${query}`),
    judge: (request) =>
      replyToCallback(request, session, ['Oskavel connected!', 'You can close this tab and return to the app.']),
  });
}
