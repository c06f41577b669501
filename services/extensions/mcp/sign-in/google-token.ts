// The user's Google tokens, which all servers with the auth "google-oauth" share.

import { perRun } from '#platform';
import { asPositiveInt, asString, errorMessage, fieldsOf, parseJson } from '#services/base';
import { getKey, setKey } from '#services/settings';

const TOKEN_ENDPOINT = 'https://oauth2.googleapis.com/token';
const REFRESH_AHEAD_MS = 300_000;
const TOKEN_REQUEST_LIMIT_MS = 30_000;
const USUAL_LIFETIME_S = 3600;

const refresh = perRun((): { running?: Promise<boolean> } => ({}));

export function hasGoogleToken(): boolean {
  return Boolean(getKey('google-access-token'));
}

/** Undefined when no expiry is stored. */
export function googleTokenExpiresWithin(ms: number): boolean | undefined {
  const expiry = getKey('google-token-expiry');
  return expiry ? Number(expiry) <= Date.now() + ms : undefined;
}

/** False when a refresh was due and failed. Callers share the one that runs. */
export async function refreshGoogleTokenIfDue(): Promise<boolean> {
  if (!googleTokenExpiresWithin(REFRESH_AHEAD_MS)) return true;
  const state = refresh();
  state.running ??= refreshGoogleToken().finally(() => (state.running = undefined));
  return state.running;
}

/** A token whose refresh failed still serves until it has expired. */
export async function googleTokenForRequest(): Promise<string> {
  if (!(await refreshGoogleTokenIfDue()) && googleTokenExpiresWithin(0)) throw new Error('Token refresh failed');
  const token = getKey('google-access-token');
  if (!token) throw new Error('Google OAuth not configured');
  return token;
}

/** The OAuth client that the user saved, as the form fields of a token request. */
export function googleClient(): { client_id: string; client_secret: string } | undefined {
  const [id, secret] = [getKey('google-client-id'), getKey('google-client-secret')];
  return id && secret ? { client_id: id, client_secret: secret } : undefined;
}

export function requestGoogleTokens(form: Record<string, string>): Promise<Response> {
  return fetch(TOKEN_ENDPOINT, {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
    body: new URLSearchParams(form),
    signal: AbortSignal.timeout(TOKEN_REQUEST_LIMIT_MS),
  });
}

/** An answer without a refresh token leaves the stored one in place. */
export async function storeGoogleTokens(response: Response): Promise<void> {
  const answer = parseJson(await response.text());
  const { access_token, refresh_token, expires_in } = fieldsOf(answer);
  const [accessToken, refreshToken] = [asString(access_token), asString(refresh_token)];
  if (!accessToken) throw new Error('Google answered without an access token');
  setKey('google-access-token', accessToken);
  if (refreshToken) setKey('google-refresh-token', refreshToken);
  setKey('google-token-expiry', String(Date.now() + (asPositiveInt(expires_in) ?? USUAL_LIFETIME_S) * 1000));
}

async function refreshGoogleToken(): Promise<boolean> {
  const [client, refreshToken] = [googleClient(), getKey('google-refresh-token')];
  if (!client || !refreshToken) {
    console.error('[mcp] Missing Google OAuth credentials for token refresh');
    return false;
  }
  try {
    const response = await requestGoogleTokens({ ...client, refresh_token: refreshToken, grant_type: 'refresh_token' });
    if (response.ok) await storeGoogleTokens(response);
    else console.error('[mcp] Token refresh failed:', response.status);
    return response.ok;
  } catch (error) {
    console.error('[mcp] Token refresh error:', errorMessage(error));
    return false;
  }
}
