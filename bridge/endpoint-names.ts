// What a custom endpoint may be called, and where it may be. The form refuses what the back end would ignore.

/** No colon: that keeps custom providers out of the key store's prefixed names, such as "web_search:brave". */
export const CUSTOM_PROVIDER_ID_RE = /^[a-z0-9][a-z0-9-]{0,63}$/;

/**
 * The key store is one namespace, and a model provider's key stands in it under the provider's id, so no
 * provider may have one of these names. All other names of the program's own hold a colon, as "web_search:<id>".
 */
export const FIXED_KEY_NAMES: readonly string[] = [
  'encryption',
  'google-client-id',
  'google-client-secret',
  'google-access-token',
  'google-refresh-token',
  'google-token-expiry',
  'github-oauth-client-id',
  'github-oauth-client-secret',
  'github-access-token',
  'github-token-scopes',
  'github-app-id',
  'github-app-private-key',
  'github-app-installation-id',
];

export function isHttpUrl(value: unknown): value is string {
  return typeof value === 'string' && /^https?:\/\//i.test(value);
}
