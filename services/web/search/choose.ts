import type { WebToolsTestResult } from '#bridge';
import { asString, errorMessage, trimmedText } from '#services/base';
import { keychainProviderFor } from '#services/providers';
import { getKey, hasKey, readSetting } from '#services/settings';
import type { WebSearchAdapter } from './adapter';
import { duckDuckGoAdapter } from './duckduckgo';
import { braveAdapter, searxngAdapter, serpApiAdapter, tavilyAdapter, wikipediaAdapter } from './json-services';

const KEYLESS_ADAPTERS = [duckDuckGoAdapter, wikipediaAdapter];
const KEYED_ADAPTERS = new Map(Object.entries({ brave: braveAdapter, tavily: tavilyAdapter, serpapi: serpApiAdapter }));

export const NO_SEARCH_PROVIDER = 'No web search provider configured.';

/** The provider is not checked: one that is unknown leaves the search without an adapter. */
export function readWebToolsSettings(): { searchProvider: string; searxngEndpoint?: string } {
  const { searchProvider, searxngEndpoint } = readSetting('webTools');
  return {
    searchProvider: asString(searchProvider) ?? duckDuckGoAdapter.id,
    searxngEndpoint: trimmedText(searxngEndpoint) || undefined,
  };
}

export function getWebSearchAdapter(): WebSearchAdapter | null {
  return getWebSearchAdapterById(readWebToolsSettings().searchProvider);
}

/** Null for an unknown id, and for a service whose key or endpoint is missing. */
export function getWebSearchAdapterById(id: string): WebSearchAdapter | null {
  if (id === 'searxng') {
    const endpoint = readWebToolsSettings().searxngEndpoint;
    return endpoint ? searxngAdapter(endpoint) : null;
  }
  const withKey = KEYED_ADAPTERS.get(id);
  if (!withKey) return KEYLESS_ADAPTERS.find((adapter) => adapter.id === id) ?? null;
  const key = getKey(keychainProviderFor(id));
  return key ? withKey(key) : null;
}

/** A stored key counts, whether or not it can be decrypted. */
export function isProviderConfigured(id: string): boolean {
  return KEYED_ADAPTERS.has(id) ? hasKey(keychainProviderFor(id)) : getWebSearchAdapterById(id) !== null;
}

/** One real search with the active provider. */
export async function probeAdapter(): Promise<WebToolsTestResult> {
  const adapter = getWebSearchAdapter();
  if (!adapter) return { ok: false, error: NO_SEARCH_PROVIDER };
  try {
    const hits = await adapter.search('hello world', { count: 1 });
    return hits.length > 0 ? { ok: true } : { ok: false, error: `${adapter.label} returned no results.` };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
