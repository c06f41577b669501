// The connection mode, and the token that it leads to. No token is kept: a change counts from the next request.

import { GITHUB_MODES, type GitHubMode, github } from '#bridge';
import { perRun } from '#platform';
import { push } from '#services/base';
import { deleteKey, getKey, hasKey, patchSettings, readSetting } from '#services/settings';
import { spawnCapture } from '../../run-git';

export const KEYCHAIN = {
  clientId: 'github-oauth-client-id',
  clientSecret: 'github-oauth-client-secret',
  accessToken: 'github-access-token',
  scopes: 'github-token-scopes',
};

/** A view sends several requests at once, and the user is to be told once. */
const TOKEN_REJECTED_THROTTLE_MS = 60_000;
const rejection = perRun(() => ({ toldAt: -Infinity }));

export function currentMode(): GitHubMode {
  const stored = readSetting('githubMode');
  return GITHUB_MODES.find((mode) => mode === stored) ?? (hasKey(KEYCHAIN.accessToken) ? 'oauth' : 'none');
}

export function writeMode(mode: GitHubMode): void {
  if (!GITHUB_MODES.includes(mode)) throw new Error(`Unknown mode: ${mode}`);
  patchSettings({ githubMode: mode });
}

export async function getAccessToken(mode = currentMode()): Promise<string | null> {
  if (mode === 'oauth') return getKey(KEYCHAIN.accessToken) || null;
  if (mode !== 'gh-cli') return null;
  const { code, stdout } = await spawnCapture('gh', ['auth', 'token']);
  const token = stdout.trim();
  // A wrapper of gh may print more than the token, and `fetch` would quote it all in its error.
  return code === 0 && /^\S+$/.test(token) ? token : null;
}

export async function getScopes(mode: GitHubMode): Promise<string[]> {
  if (mode === 'oauth') return scopeList(getKey(KEYCHAIN.scopes));
  if (mode !== 'gh-cli') return [];
  const { stdout, stderr } = await spawnCapture('gh', ['auth', 'status', '--show-token']);
  return scopeList(/Token scopes:\s*(.*)/i.exec(`${stdout}\n${stderr}`)?.[1]);
}

export function scopeList(text?: string | null): string[] {
  return (text ?? '')
    .replace(/['"\s]/g, '')
    .split(',')
    .filter(Boolean);
}

/** The OAuth App's client stays, and so does the sign-in of the gh tool. */
export function disconnect(): void {
  deleteKey(KEYCHAIN.accessToken);
  deleteKey(KEYCHAIN.scopes);
  writeMode('none');
  forgetTokenRejection();
}

export function emitTokenRejected(): void {
  if (Date.now() - rejection().toldAt < TOKEN_REJECTED_THROTTLE_MS) return;
  rejection().toldAt = Date.now();
  push(github.onTokenRejected);
}

/** The next rejection is about another token, and is told at once. */
export function forgetTokenRejection(): void {
  rejection().toldAt = -Infinity;
}
