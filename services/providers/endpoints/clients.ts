import OpenAI from 'openai';
import type { ProviderDescriptor } from '#bridge';
import { perRun } from '#platform';
import { getKey } from '#services/settings';
import { PROVIDERS } from './provider-table';
import { getProviderBaseURL, resolveProviderDescriptor } from './resolve-provider';
import { providerFetch, REQUEST_TIMEOUT_MS } from './transport';

/** Local servers ignore the key, but the protocol wants one. */
const PLACEHOLDER_KEY = 'local';

/** By "<provider id>::<base URL>": a changed address gets a new client without any reset. */
const clientCache = perRun(() => new Map<string, OpenAI>());

export class MissingApiKeyError extends Error {
  constructor(label: string) {
    super(`${label} API key not configured. Add one in Settings → API Keys.`);
  }
}

/**
 * Left alone, the library fills its options from the OPENAI_* environment variables, and would send the
 * user's OpenAI organisation, project and private headers to every other provider.
 */
class ProviderClient extends OpenAI {
  constructor(apiKey: string, baseURL: string) {
    super({
      apiKey,
      baseURL,
      // Streams retry by their own rules, and one-shot requests never do.
      maxRetries: 0,
      timeout: REQUEST_TIMEOUT_MS,
      fetch: providerFetch,
      adminAPIKey: null,
      organization: null,
      project: null,
      logLevel: 'off',
    });
    // No option turns OPENAI_CUSTOM_HEADERS off.
    this._options.defaultHeaders = undefined;
  }
}

export function providerApiKey(provider: ProviderDescriptor): string {
  const key = getKey(provider.keyEnv);
  if (key) return key;
  if (provider.keyOptional) return PLACEHOLDER_KEY;
  throw new MissingApiKeyError(provider.label);
}

/** Fails for an unknown provider and for a missing key. The client is shared, and so is its `timeout`. */
export function getClientForProvider(id: string): OpenAI {
  const provider = resolveProviderDescriptor(id);
  if (!provider) throw new Error(`Unknown provider '${id}'. Known providers: ${[...PROVIDERS.keys()].join(', ')}.`);

  const baseURL = getProviderBaseURL(provider);
  const cacheKey = `${id}::${baseURL}`;
  const client = clientCache().get(cacheKey) ?? new ProviderClient(providerApiKey(provider), baseURL);
  clientCache().set(cacheKey, client);
  return client;
}

/** A client holds its key, so it must go when the key changes. */
export function resetProviderClient(id: string): void {
  for (const cacheKey of clientCache().keys()) {
    if (cacheKey.startsWith(`${id}::`)) clientCache().delete(cacheKey);
  }
}
