// What the key dialog asks of the back end. Each function rejects with the message that the dialog shows.

import type { ProviderKeyStatus } from '#bridge';
import { dataOf, useChatStore, useModelStore, useProvidersStore } from '#ui/state';

export interface KeySetup {
  providers: ProviderKeyStatus[];
  encrypted: boolean;
}

export async function loadKeySetup(): Promise<KeySetup> {
  const [providers, encrypted] = await Promise.all([
    dataOf(window.api.settings.listProviderKeys(), 'Could not load providers.'),
    dataOf(window.api.settings.isEncryptionAvailable(), 'Could not check key storage.'),
  ]);
  return { providers, encrypted };
}

/** The key stays stored even when the provider refuses it. */
export async function connectProvider(providerId: string, key: string): Promise<void> {
  const { settings } = window.api;
  await dataOf(settings.saveProviderKey(providerId, key), 'Failed to save key.');
  const verdict = await dataOf(settings.testProviderKey(providerId), 'Unknown error.');
  if (!verdict.ok) throw new Error(verdict.reason || 'Provider rejected the key.');
  const providers = await dataOf(
    settings.listProviderKeys(),
    'The key was validated, but provider status could not refresh. Try again.',
  );
  useProvidersStore.getState().setProviders(providers);
}

/** Leaves a model that still has no key for one of this provider, so that the next prompt can be sent. */
export async function switchToUsableModel(providerId: string, pickedModel?: string): Promise<void> {
  const { models } = useModelStore.getState();
  const { activeModel, setModel } = useChatStore.getState();
  if (useProvidersStore.getState().canUse(models.find(({ id }) => id === activeModel)?.provider)) return;
  const unlocked = models.filter(({ provider }) => provider === providerId);
  const model = unlocked.find(({ id }) => id === pickedModel) ?? unlocked[0];
  if (model) await setModel(model.id);
}
