/*
 * Runs the first loads and reports them as one state: loading, then ready or failed. `run` waits
 * for four loads at once, and `hasAnyKey` fills the providers store that `run` reads afterwards.
 */
import { useEffect, useState } from 'react';
import { request, useChatStore, useModelStore, useProvidersStore, useSettingsStore } from '#ui/state';

type StartUp = { state: 'loading' } | { state: 'failed'; error: string } | { state: 'ready'; needsApiKey: boolean };

/** Loads what the frame cannot be drawn without. `retry` repeats every step. */
export function useStartUp() {
  const [startUp, setStartUp] = useState<StartUp>({ state: 'loading' });

  useEffect(() => {
    // Setting ready or failed runs this effect again, and the check stops a second load. `retry`
    // makes a new loading object, so it gets through.
    if (startUp.state !== 'loading') return;
    let current = true;
    run().then(
      (needsApiKey) => current && setStartUp({ state: 'ready', needsApiKey }),
      (error) => current && setStartUp({ state: 'failed', error: error?.message || 'Could not initialize Oskavel.' }),
    );
    // An answer that arrives after an unmount or a newer attempt is dropped.
    return () => {
      current = false;
    };
  }, [startUp]);

  return {
    startUp,
    retry: () => setStartUp({ state: 'loading' }),
    stopAskingForKey: () => setStartUp({ state: 'ready', needsApiKey: false }),
  };
}

/** Answers whether the user must be asked for a key. */
async function run(): Promise<boolean> {
  if (!window.api) throw new Error('Open Oskavel desktop. The desktop bridge is unavailable.');
  const [hasKey] = await Promise.all([
    hasAnyKey(),
    useChatStore.getState().loadConversations(),
    useModelStore.getState().loadModels(),
    useSettingsStore.getState().loadSettings(),
  ]);
  // `loadSettings` may settle without having loaded anything, so the flag decides.
  if (!useSettingsStore.getState().loaded) throw new Error('Could not load settings. Try again.');

  const { models, activeModel } = useModelStore.getState();
  const provider = useProvidersStore.getState().byId(models.find(({ id }) => id === activeModel)?.provider);
  // With no stored key, an active model whose provider has `keyOptional` still gives false, and
  // nobody is asked.
  return !hasKey && !provider?.keyOptional;
}

async function hasAnyKey(): Promise<boolean> {
  const providers = await request(window.api.settings.listProviderKeys());
  if (providers.success) {
    useProvidersStore.getState().setProviders(providers.data);
    return providers.data.some(({ hasKey }) => hasKey);
  }
  const legacy = await request(window.api.settings.hasApiKey());
  if (!legacy.success) throw new Error(legacy.error || 'Could not load provider configuration.');
  return legacy.data;
}
