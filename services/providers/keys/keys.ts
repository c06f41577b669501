// The interface never names an entry of the key store: it names a provider or a search service, and only a known
// one leads to an entry. That keeps it away from the database's passphrase and the sign-in tokens.

import type { ProviderKeyStatus, SearchProviderKeyStatus } from '#bridge';
import { deleteKey, hasKey, setKey } from '#services/settings';
import { resetProviderClient } from '../endpoints/clients';
import { getProviderBaseURL, listAllProviders, requireProvider } from '../endpoints/resolve-provider';
import { ALL_WEB_SEARCH_PROVIDERS, keychainProviderFor } from './web-search-providers';

/**
 * Leaves brave, tavily and serpapi. Listing, saving and deleting share this filtered list, so what
 * is shown and what may be written agree.
 */
const KEYED_SEARCH_PROVIDERS = ALL_WEB_SEARCH_PROVIDERS.filter(({ requiresKey }) => requiresKey);

/**
 * Looked up by service id. A keyed service without an entry here is still listed, with an empty
 * `docsUrl`.
 */
const SEARCH_KEY_PAGES: Record<string, string> = {
  brave: 'https://api-dashboard.search.brave.com/app/keys',
  tavily: 'https://app.tavily.com',
  serpapi: 'https://serpapi.com/manage-api-key',
};

export function listProviderKeys(): ProviderKeyStatus[] {
  // Tells whether a key is stored and never returns the key itself. The `=== true` turns an absent
  // option into false.
  return listAllProviders().map((provider) => ({
    id: provider.id,
    label: provider.label,
    docsUrl: provider.docsUrl,
    keyOptional: provider.keyOptional === true,
    keyHint: provider.keyHint,
    baseURL: getProviderBaseURL(provider),
    baseUrlConfigurable: provider.baseUrlConfigurable === true,
    hasKey: hasKey(provider.keyEnv),
  }));
}

export function hasProviderKey(id: string): boolean {
  return hasKey(requireProvider(id).keyEnv);
}

export function saveProviderKey(id: string, key: string): void {
  // The store is written before the client is reset, so a client built afterwards finds the new
  // key. In the opposite order, one built in between could go on with the old key.
  setKey(requireProvider(id).keyEnv, String(key));
  resetProviderClient(id);
}

export function deleteProviderKey(id: string): void {
  deleteKey(requireProvider(id).keyEnv);
  resetProviderClient(id);
}

export function listSearchProviderKeys(): SearchProviderKeyStatus[] {
  return KEYED_SEARCH_PROVIDERS.map(({ id, label }) => ({
    id,
    label,
    docsUrl: SEARCH_KEY_PAGES[id] ?? '',
    hasKey: hasKey(keychainProviderFor(id)),
  }));
}

export function saveSearchProviderKey(id: string, key: string): void {
  setKey(searchKeyName(id), String(key));
}

export function deleteSearchProviderKey(id: string): void {
  deleteKey(searchKeyName(id));
}

function searchKeyName(id: string): string {
  // Checked before the name is built, so a service that needs no key is refused too: `brave` gives
  // `web_search:brave`, while `duckduckgo` throws.
  if (!KEYED_SEARCH_PROVIDERS.some((service) => service.id === id)) throw new Error(`Unknown search provider: ${id}`);
  return keychainProviderFor(id);
}

export function saveGoogleCredentials(clientId: string, clientSecret: string): void {
  setKey('google-client-id', String(clientId));
  setKey('google-client-secret', String(clientSecret));
}
