/*
 * Shows which services have a key and lets the user manage keys and custom endpoints. Three
 * independent loads feed the page: model providers, search services and whether keys can be
 * encrypted. One provider list is split for display into the fixed groups and a remainder, which
 * is treated as custom endpoints. Provider cards and endpoint forms receive a refresh that reloads
 * providers, encryption state and models, while a search card reloads just the search list.
 */
import { type ReactNode, useState } from 'react';
import type { ProviderKeyStatus } from '#bridge';
import { Badge, Card, SectionHeader, SettingsSection } from '#ui/kit';
import { useProvidersStore } from '#ui/state';
import { LoadFailure, SettingsPage, useLoaded } from '../controls';
import { reloadModels } from '../models/custom-models';
import { LocalPresets, NewEndpointForm } from './new-endpoint';
import { ProviderCard } from './provider-card';
import { GROUPED_IDS, PROVIDER_GROUPS } from './provider-groups';
import { SearchCard } from './search-card';

/**
 * The property name doubles as the badge text. The const assertion keeps the tones as literal
 * types instead of widening them to string.
 */
const STORAGE = {
  checking: { tone: 'muted', text: 'Checking storage backend...' },
  encrypted: {
    tone: 'success',
    text: 'Stored using OS-level encryption (system keyring), persisted to userData/keys.json.',
  },
  plaintext: {
    tone: 'warning',
    text: 'The system keyring is unavailable on this host. Keys are written as plaintext. Install libsecret (Linux) or run on a host with a native keychain.',
  },
} as const;

/**
 * Defined outside the component, like the other loaders, so that useLoaded is given the same
 * function on every render.
 */
const loadSearchKeys = () => window.api.settings.listSearchProviderKeys();
const loadEncryption = () => window.api.settings.isEncryptionAvailable();

/** The model picker learns of new keys and endpoints from the same answer. */
async function loadProviders() {
  // A failed answer leaves the store with the providers it had, and is still returned so that the
  // page can report the failure.
  const answer = await window.api.settings.listProviderKeys();
  if (answer.success) useProvidersStore.getState().setProviders(answer.data);
  return answer;
}

export function ApiKeySettings() {
  const providers = useLoaded(loadProviders);
  const search = useLoaded(loadSearchKeys);
  const encryption = useLoaded(loadEncryption);
  // Anything short of a clear yes is shown as plaintext, so a failed check warns instead of
  // promising encryption. While loading it is "checking"; true without an error gives "encrypted";
  // false, or true along with an error, gives "plaintext".
  const storage = encryption.loading ? 'checking' : encryption.data && !encryption.error ? 'encrypted' : 'plaintext';
  const listed = providers.data ?? [];
  // Membership is decided by exclusion: a built-in provider whose id is absent from GROUPED_IDS
  // would turn up among the custom endpoints.
  const endpoints = listed.filter(({ id }) => !GROUPED_IDS.has(id));

  // The three reloads run side by side, and the promise fulfils when all of them have, so a caller
  // that awaits it stays busy until the slowest is done.
  const refresh = () => Promise.all([providers.reload(), encryption.reload(), reloadModels()]);
  // Used for grouped providers and custom endpoints alike. Keying by id keeps a card, and what is
  // typed into it, in place when the list is reloaded.
  const cardOf = (provider: ProviderKeyStatus) => (
    <ProviderCard key={provider.id} provider={provider} refresh={refresh} />
  );

  return (
    <SettingsPage title="API Keys">
      <SettingsSection
        bare
        title="Search providers"
        description="Deep Research needs a search API to find sources. The free zero-key path (DuckDuckGo HTML) is unreliable and frequently returns no results; the built-in Wikipedia adapter covers some queries but isn't enough for exhaustive search. Add a Brave or SerpAPI key (free tiers below) for reliable academic + web coverage."
      >
        <LoadFailure of={search} />
        {search.data?.map((service) => (
          <SearchCard key={service.id} service={service} reload={search.reload} />
        ))}
      </SettingsSection>

      <SettingsSection
        bare
        title="Provider API keys"
        description="Each model routes to a real provider over its published API endpoint. Add a key per provider to unlock that provider's models. Keys are encrypted with the system keyring, stored locally in the user-data directory, and only transmitted to the provider they belong to."
      >
        <Card className="inline" data-gap="12">
          <Badge tone={STORAGE[storage].tone}>{storage}</Badge>
          <p className="hint">{STORAGE[storage].text}</p>
        </Card>
        <LoadFailure of={providers} />
        {PROVIDER_GROUPS.map(({ title, ids }) => {
          // The ids only select; the cards keep the order of the loaded list. A group without
          // members is left out, which also hides the groups while nothing is loaded yet.
          const members = listed.filter(({ id }) => ids.includes(id));
          // One stored key among three members reads "1/3 keyed".
          const keyed = members.filter(({ hasKey }) => hasKey);
          return (
            members.length > 0 && (
              <Group key={title} title={title} count={`${keyed.length}/${members.length} keyed`}>
                {members.map(cardOf)}
              </Group>
            )
          );
        })}
        <Group title="Custom endpoints" count={`${endpoints.length} configured`}>
          <p className="hint">
            Point Oskavel at any OpenAI-compatible endpoint — vLLM, llama.cpp server, a LiteLLM proxy, a future
            provider. The endpoint becomes a first-class provider: it gets a key slot here, appears in the
            model-provider picker, and its live /v1/models can be imported from Settings → Models.
          </p>
          {endpoints.map(cardOf)}
          <LocalPresets refresh={refresh} />
          <NewEndpointForm refresh={refresh} />
        </Group>
      </SettingsSection>
    </SettingsPage>
  );
}

/** Closing it only hides the cards, so what was typed into them stays. */
function Group({ title, count, children }: { title: string; count: string; children: ReactNode }) {
  // Each group holds its own state, so closing one leaves the others open, and all start open when
  // the page is mounted again.
  const [expanded, setExpanded] = useState(true);
  return (
    <div className="stack" data-gap="4">
      <SectionHeader label={title} trailing={count} expanded={expanded} onToggle={setExpanded} />
      <div hidden={!expanded}>
        <div className="stack">{children}</div>
      </div>
    </div>
  );
}
