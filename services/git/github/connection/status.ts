/*
 * Asks GitHub whose token it is, in two ways: the viewer goes through `githubRequest` and throws
 * when refused, while the status makes its own request and returns a refusal as data. The mode is
 * read once and handed down, so that token and scopes belong together. A successful probe in
 * "oauth" mode stores the granted scopes, which a later refused one falls back on.
 */
import type { GitHubConnectionStatus, GitHubMode, GitHubViewer } from '#bridge';
import { errorMessage } from '#services/base';
import { getKey, setKey } from '#services/settings';
import { githubApi } from '../addresses';
import { avatarDataUrl } from './avatar';
import { buildRequestHeaders, githubRequest, noAnswer } from './request';
import { currentMode, getAccessToken, getScopes, KEYCHAIN, scopeList } from './token';

interface RawViewer {
  login: string;
  name: string | null;
  avatar_url?: string;
  html_url: string;
}

export async function getViewer(): Promise<GitHubViewer> {
  const { login, name, avatar_url, html_url } = await githubRequest<RawViewer>('/user');
  return { login, name, avatarUrl: await avatarDataUrl(avatar_url), htmlUrl: html_url };
}

/** Never throws: every failure is a `reason`. */
export async function getConnectionStatus(): Promise<GitHubConnectionStatus> {
  const mode = currentMode();
  const found = await probe(mode).catch((error) => ({ reason: `Probe error: ${errorMessage(error) || 'unknown'}` }));
  // The defaults come first and `found` overwrites what it knows. A refused probe brings only
  // `reason` and `scopes`, so `connected` stays false.
  return { connected: false, mode, scopes: [], login: null, avatarUrl: null, installationId: null, ...found };
}

async function probe(mode: GitHubMode): Promise<Partial<GitHubConnectionStatus>> {
  const token = await getAccessToken(mode);
  if (!token) return { reason: mode === 'none' ? 'Not connected' : `${mode} configured but no token available` };

  // Not through `githubRequest`: a refusal is what was asked about here, and no cause to alarm the user.
  const response = await fetch(`${githubApi()}/user`, { headers: buildRequestHeaders(token) }).catch(noAnswer);
  if (!response.ok) {
    // The body is not read, and cancelling it frees the connection.
    await response.body?.cancel();
    const reason = response.status === 401 ? 'Token rejected (401)' : `Probe failed (${response.status})`;
    return { reason, scopes: await getScopes(mode) };
  }
  const { login, avatar_url } = (await response.json()) as RawViewer;
  const granted = response.headers.get('x-oauth-scopes');
  // A missing header says nothing about the scopes and leaves the stored ones alone. In "gh-cli"
  // mode nothing is stored, as the gh tool can be asked again.
  if (mode === 'oauth' && granted !== null) rememberScopes(granted);
  const scopes = granted ? scopeList(granted) : await getScopes(mode);
  return { connected: true, scopes, login, avatarUrl: await avatarDataUrl(avatar_url) };
}

function rememberScopes(granted: string): void {
  try {
    // Written only on a change, so that a repeated status costs a read and no write.
    if (getKey(KEYCHAIN.scopes) !== granted) setKey(KEYCHAIN.scopes, granted);
  } catch {
    // The connection works without them, and the next probe tries again.
  }
}
