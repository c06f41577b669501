/*
 * Holds what one server's OAuth sign-in needs, part of it in the key store and part in memory. At
 * the start the library saves a verifier and hands over the page's address, which waits with the
 * expected state until `takeAuthorizationRequest` collects both. After the browser's return the
 * state is compared, then the library reads the verifier and saves the tokens. The client
 * registration and the tokens are stored with the server's origin and count as absent for another
 * one.
 */
import { randomUUID } from 'node:crypto';
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { isRecord, parseJson } from '#services/base';
import { deleteKey, getKey, setKey } from '#services/settings';
import type { McpServerState } from '../manager/state';

/**
 * The callback address is part of the client registration, so another port or path would not match
 * registrations already stored.
 */
export const MCP_OAUTH_CALLBACK_PORT = 9877;
export const MCP_OAUTH_CALLBACK_PATH = '/mcp/oauth/callback';
const MCP_OAUTH_CALLBACK_URL = `http://127.0.0.1:${MCP_OAUTH_CALLBACK_PORT}${MCP_OAUTH_CALLBACK_PATH}`;

const PARTS = ['client', 'tokens', 'verifier'] as const;
type Part = (typeof PARTS)[number];
type McpStoredTokens = OAuthTokens & { expiresAt?: number };

export interface McpAuthorizationRequest {
  authorizationUrl: string;
  state: string;
}

/**
 * Keeps one provider per server state, so what the first half of a sign-in remembers is there for
 * the second.
 */
export function providerOf(server: McpServerState): McpHostedOAuthProvider {
  server.authProvider ??= new McpHostedOAuthProvider(server.config.id, server.config.url ?? '');
  return server.authProvider;
}

/** Keeps one server's credentials in the key store for the library's OAuth steps. It opens nothing itself. */
export class McpHostedOAuthProvider implements OAuthClientProvider {
  readonly redirectUrl = MCP_OAUTH_CALLBACK_URL;
  readonly clientMetadata = {
    client_name: 'Oskavel Harness',
    redirect_uris: [MCP_OAUTH_CALLBACK_URL],
    grant_types: ['authorization_code', 'refresh_token'],
    response_types: ['code'],
    token_endpoint_auth_method: 'none',
  };
  /** From the user's "Reauthorize" until the code is exchanged or the sign-in has failed. */
  isSignInPending = false;
  /** Stored with the credentials, which never go to another address. */
  readonly #origin: string;
  #pendingAuthorizationUrl?: string;
  #expectedState?: string;

  constructor(
    readonly serverId: string,
    readonly serverUrl: string,
  ) {
    this.#origin = URL.canParse(serverUrl) ? new URL(serverUrl).origin : '';
  }

  /**
   * A new sign-in replaces the expected state, so the callback of an earlier one no longer
   * matches.
   */
  state(): string {
    this.#expectedState = randomUUID();
    return this.#expectedState;
  }

  clientInformation(): OAuthClientInformationMixed | undefined {
    return this.#readJson('client');
  }

  saveClientInformation(information: OAuthClientInformationMixed): void {
    this.#writeJson('client', information);
  }

  tokens(): OAuthTokens | undefined {
    const stored = this.#readJson<McpStoredTokens>('tokens');
    delete stored?.expiresAt;
    return stored;
  }

  saveTokens(tokens: OAuthTokens): void {
    // `expires_in` counts from now, so a fixed time is stored: 3600 gives now plus 3,600,000 ms.
    const expiresAt = typeof tokens.expires_in === 'number' ? Date.now() + tokens.expires_in * 1000 : undefined;
    this.#writeJson('tokens', { ...tokens, expiresAt });
  }

  tokensExpired(now = Date.now()): boolean {
    // Tokens without a known lifetime, or none at all, count as not expired.
    return (this.#readJson<McpStoredTokens>('tokens')?.expiresAt ?? Infinity) <= now;
  }

  redirectToAuthorization(url: URL): void {
    this.#pendingAuthorizationUrl = url.href;
  }

  saveCodeVerifier(verifier: string): void {
    // Stored as bare text, so unlike the other two parts it bears no origin.
    setKey(this.#key('verifier'), verifier);
  }

  codeVerifier(): string {
    const verifier = getKey(this.#key('verifier'));
    if (!verifier) throw new Error(`MCP OAuth verifier is missing for '${this.serverId}'`);
    return verifier;
  }

  /**
   * `tokens` deletes one key. `all` deletes the three and also forgets the address and state of a
   * sign-in under way.
   */
  invalidateCredentials(scope: string): void {
    for (const part of PARTS) if (scope === 'all' || scope === part) deleteKey(this.#key(part));
    if (scope !== 'all') return;
    this.#pendingAuthorizationUrl = undefined;
    this.#expectedState = undefined;
  }

  takeAuthorizationRequest(): McpAuthorizationRequest {
    const [authorizationUrl, state] = [this.#pendingAuthorizationUrl, this.#expectedState];
    if (!authorizationUrl || !state) {
      throw new Error(`MCP server '${this.serverId}' did not produce an authorization request`);
    }
    // The state stays, since the callback is still to be compared with it.
    this.#pendingAuthorizationUrl = undefined;
    return { authorizationUrl, state };
  }

  /** A state serves once. */
  validateCallbackState(state: string): void {
    if (!state || state !== this.#expectedState) throw new Error('MCP OAuth callback state mismatch');
    this.#expectedState = undefined;
  }

  endSignIn(): void {
    this.isSignInPending = false;
    this.#expectedState = undefined;
  }

  #key(part: Part): string {
    return `mcp-oauth:${this.serverId}:${part}`;
  }

  #readJson<Value>(part: Part): Value | undefined {
    const stored = parseJson(getKey(this.#key(part)));
    if (!isRecord(stored)) return undefined;
    const { origin, ...value } = stored;
    // The keys hold the server's id but not its address, so after a change of address the old
    // entry is still found. The origin tells that it belongs elsewhere.
    return origin === this.#origin ? (value as Value) : undefined;
  }

  #writeJson(part: Part, value: object): void {
    // `origin` is written last, so a field of that name in the value cannot replace it.
    setKey(this.#key(part), JSON.stringify({ ...value, origin: this.#origin }));
  }
}
