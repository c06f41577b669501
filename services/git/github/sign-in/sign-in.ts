// GitHub's OAuth web flow, with the OAuth App that the user has registered. The program brings none of its own.

import type { GitHubLoginResult } from '#bridge';
import { getKey, hasKey, setKey } from '#services/settings';
import { createOAuthSession } from '../../oauth/session';
import { callbackPorts, githubWeb } from '../addresses';
import { noAnswer, USER_AGENT } from '../connection/request';
import { getViewer } from '../connection/status';
import { forgetTokenRejection, KEYCHAIN, scopeList, writeMode } from '../connection/token';
import { callbackAddress, receiveCode, tryBindCallbackServer } from './callback';

const DEFAULT_SCOPES = 'read:user repo';

export function saveOAuthClient(client?: { clientId: string; clientSecret: string }): void {
  // Only the types are checked here. An empty or blank string is stored, and savedClient later
  // treats it as not configured.
  if (typeof client?.clientId !== 'string' || typeof client.clientSecret !== 'string') {
    throw new Error('clientId and clientSecret are required');
  }
  setKey(KEYCHAIN.clientId, client.clientId.trim());
  setKey(KEYCHAIN.clientSecret, client.clientSecret.trim());
}

export function hasOAuthClient(): boolean {
  return hasKey(KEYCHAIN.clientId) && hasKey(KEYCHAIN.clientSecret);
}

/**
 * The steps depend on each other: credentials are checked before a port is taken, the port is
 * bound before the address is built, and the code is exchanged only after the callback was
 * accepted. A failure before the exchange has succeeded leaves the stored token and mode as they
 * were.
 */
export async function startOAuthLogin(): Promise<GitHubLoginResult> {
  const { client_id, client_secret } = savedClient();
  console.log('[github] oauth using saved credentials');
  const session = createOAuthSession();
  const { state } = session;
  const { server, port } = await tryBindCallbackServer(callbackPorts());
  // Built from the port actually bound, since a configured port of 0 becomes a real one only then.
  // The same value goes into the authorize query and the exchange, because OAuth requires the two
  // to match.
  const redirect_uri = callbackAddress(port);
  const query = new URLSearchParams({ client_id, redirect_uri, scope: DEFAULT_SCOPES, state, allow_signup: 'false' });
  const code = await receiveCode(server, session, `${githubWeb()}/login/oauth/authorize?${query}`);

  const { token, scope } = await exchangeCode({ client_id, client_secret, code, redirect_uri, state });
  // getViewer is handed no token, so the token and the mode are stored before it is called.
  setKey(KEYCHAIN.accessToken, token);
  if (scope) setKey(KEYCHAIN.scopes, scope);
  writeMode('oauth');
  const { login } = await getViewer();
  console.log('[github] oauth connected as', login);
  forgetTokenRejection();
  return { login, scopes: scopeList(scope) };
}

function savedClient() {
  const [client_id, client_secret] = [getKey(KEYCHAIN.clientId), getKey(KEYCHAIN.clientSecret)];
  if (client_id && client_secret) return { client_id, client_secret };
  throw new Error(
    `GitHub OAuth client credentials not configured. Create an OAuth App at ${githubWeb()}/settings/developers, set the callback URL to ${callbackAddress(callbackPorts()[0])}, then save the client ID + secret in Settings → GitHub.`,
  );
}

async function exchangeCode(grant: Record<string, string>): Promise<{ token: string; scope?: string }> {
  // Without the Accept header GitHub answers this request form-encoded, and response.json() would
  // fail.
  const response = await fetch(`${githubWeb()}/login/oauth/access_token`, {
    method: 'POST',
    headers: { Accept: 'application/json', 'Content-Type': 'application/json', 'User-Agent': USER_AGENT },
    body: JSON.stringify(grant),
  }).catch(noAnswer);
  // This catches HTTP failures only. GitHub reports a refused code or client with status 200 and
  // an error field, which is why the body is examined as well.
  if (!response.ok) throw new Error(`GitHub token exchange failed (${response.status})`);
  const { access_token, scope, error, error_description } = (await response.json()) as Record<
    string,
    string | undefined
  >;
  if (access_token && !error) return { token: access_token, scope };
  const description = error_description ? ` — ${error_description}` : '';
  // A body with neither token nor error ends as "GitHub token exchange failed: unknown".
  throw new Error(`GitHub token exchange failed: ${error || 'unknown'}${description}`);
}
