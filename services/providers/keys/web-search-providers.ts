// The web tools stand far above this domain, but the keys of their search services are managed with the others.

import type { WebSearchProvider } from '#bridge';

/** In the order of every list shown to the user. */
export const ALL_WEB_SEARCH_PROVIDERS: readonly WebSearchProvider[] = [
  { id: 'duckduckgo', label: 'DuckDuckGo · no key required (unreliable)', requiresKey: false, requiresEndpoint: false },
  { id: 'brave', label: 'Brave Search', requiresKey: true, requiresEndpoint: false },
  { id: 'tavily', label: 'Tavily', requiresKey: true, requiresEndpoint: false },
  { id: 'serpapi', label: 'SerpAPI', requiresKey: true, requiresEndpoint: false },
  { id: 'searxng', label: 'SearXNG', requiresKey: false, requiresEndpoint: true },
  { id: 'wikipedia', label: 'Wikipedia · no key required', requiresKey: false, requiresEndpoint: false },
];

/** The name of a search service's key in the key store. */
export function keychainProviderFor(id: string): string {
  return `web_search:${id}`;
}
