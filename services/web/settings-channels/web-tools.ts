/*
 * Serves the settings channels for web search: choosing a provider, listing them all with their
 * key state, probing the chosen one and deleting a key. The choice and the endpoint live in the
 * settings, while keys are stored apart under a name derived from the provider.
 */
import { type WebToolsOptions, type WebToolsSnapshot, webTools } from '#bridge';
import { handle, trimmedText } from '#services/base';
import { ALL_WEB_SEARCH_PROVIDERS, keychainProviderFor } from '#services/providers';
import { deleteKey, hasKey, patchSettings, setKey } from '#services/settings';
import { probeAdapter, readWebToolsSettings } from '../search/choose';

export function registerWebToolsHandlers(): void {
  handle(webTools.setProvider, setProvider);
  handle(webTools.getProvider, getProvider);
  handle(webTools.testAdapter, probeAdapter);
  handle(webTools.deleteKey, (id) => {
    // An unknown id is refused in the same way as a provider that takes no key.
    if (!providerOf(id)?.requiresKey) {
      throw new Error(`webTools:deleteKey only valid for key-based providers (got ${id})`);
    }
    deleteKey(keychainProviderFor(id));
  });
}

function setProvider(id: string, options?: WebToolsOptions): { provider: string } {
  const provider = providerOf(id);
  if (!provider) throw new Error(`Unknown provider: ${id}`);
  // False or blank when there is no new endpoint to take, and the next line then carries the
  // stored one over, because the patch names both fields.
  const endpoint = provider.requiresEndpoint && trimmedText(options?.endpoint);
  const searxngEndpoint = endpoint || readWebToolsSettings().searxngEndpoint;
  patchSettings({ webTools: { searchProvider: id, searxngEndpoint } });
  // A blank key leaves the stored one alone; removing it takes the delete channel.
  const key = provider.requiresKey && trimmedText(options?.apiKey);
  if (key) setKey(keychainProviderFor(id), key);
  return { provider: id };
}

function getProvider(): WebToolsSnapshot {
  const { searchProvider, searxngEndpoint = null } = readWebToolsSettings();
  const providers = ALL_WEB_SEARCH_PROVIDERS.map((provider) => ({
    ...provider,
    hasKey: provider.requiresKey && hasKey(keychainProviderFor(provider.id)),
    active: provider.id === searchProvider,
  }));
  return { provider: searchProvider, searxngEndpoint, providers };
}

function providerOf(id: string) {
  return ALL_WEB_SEARCH_PROVIDERS.find((provider) => provider.id === id);
}
