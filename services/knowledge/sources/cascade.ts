// One query, put to the configured search providers in their order.

import { errorMessage } from '#services/base';
import {
  DNS_LOOKUP_FAILED,
  getWebSearchAdapterById,
  isProviderConfigured,
  type WebSearchOptions,
  type WebSearchResult,
} from '#services/web';
import { readDeepResearchSettings } from './settings';
import { dedupeByCanonicalUrl } from './urls';

const TRANSIENT_FAILURE = /HTTP\s+(429|5\d\d)|network|timeout|abort|fetch failed/i;

interface CascadeResult {
  results: WebSearchResult[];
  providersUsed: string[];
  /** One for each provider that was skipped, failed or found nothing. */
  errors: { provider: string; error: string }[];
}

interface CascadeOptions extends WebSearchOptions {
  providers?: string[];
  /** Asks all providers at once, and not only until one has results. */
  mergeAll?: boolean;
}

/** Fails when a provider does so in a way that will not pass by itself, such as a rejected key. */
export async function searchCascade(query: string, options: CascadeOptions = {}): Promise<CascadeResult> {
  const { providers = readDeepResearchSettings().providerCascade, mergeAll, ...searchOptions } = options;
  const configured = providers.filter(isProviderConfigured);
  const found: CascadeResult = { results: [], providersUsed: [], errors: [] };

  /** Adds the provider's answer to what was found. Answers the message when the search failed. */
  async function ask(provider: string): Promise<string | undefined> {
    const note = (error: string) => void found.errors.push({ provider, error });
    try {
      const adapter = getWebSearchAdapterById(provider);
      if (!adapter) return note('Adapter not configured.');
      const results = (await adapter.search(query, searchOptions)).filter(({ url, title }) => url && title);
      if (results.length === 0) return note('Empty result set.');
      found.results = dedupeByCanonicalUrl([...found.results, ...results]);
      found.providersUsed.push(provider);
    } catch (error) {
      note(errorMessage(error));
      return errorMessage(error);
    }
  }

  if (configured.length === 0) {
    found.errors.push({ provider: providers[0] ?? 'duckduckgo', error: 'No configured search providers in cascade.' });
  }
  if (mergeAll) {
    await Promise.all(configured.map(ask));
    return found;
  }
  for (const provider of configured) {
    const failure = await ask(provider);
    if (found.results.length > 0 || options.signal?.aborted) break;
    if (failure !== undefined && !isTransient(failure)) {
      throw new Error(`Cascade aborted at ${provider}: ${failure}`);
    }
  }
  return found;
}

function isTransient(failure: string): boolean {
  return TRANSIENT_FAILURE.test(failure) || failure.includes(DNS_LOOKUP_FAILED);
}
