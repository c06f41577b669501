/*
 * Holds which providers have a key and answers whether one can be used. A refresh fetches the list
 * and hands it to the same setter that takes a list from outside.
 */
import { create } from 'zustand';
import type { ProviderKeyStatus } from '#bridge';
import { request } from './request';

interface ProvidersStore {
  providers: ProviderKeyStatus[];
  loaded: boolean;
  setProviders(providers: ProviderKeyStatus[]): void;
  refresh(): Promise<void>;
  byId(id: string | undefined): ProviderKeyStatus | undefined;
  hasKey(id: string | undefined): boolean;
  canUse(id: string | undefined): boolean;
}

/** The provider has a key, or needs none. */
export function canUseProvider(providers: readonly ProviderKeyStatus[], id: string | undefined): boolean {
  return providers.some((provider) => provider.id === id && (provider.hasKey || provider.keyOptional));
}

export const useProvidersStore = create<ProvidersStore>((set, get) => ({
  providers: [],
  loaded: false,

  setProviders: (providers) => set({ providers, loaded: true }),

  async refresh() {
    const answer = await request(window.api.settings.listProviderKeys());
    // After a failure the former list stays, and `loaded` stays false if no list has come yet.
    if (answer.success) get().setProviders(answer.data);
    else console.error('[providers] Refresh failed:', answer.error);
  },

  byId: (id) => get().providers.find((provider) => provider.id === id),
  // False for an unknown id, and also for a provider without a key whose key is optional, which
  // `canUse` accepts.
  hasKey: (id) => get().byId(id)?.hasKey ?? false,
  canUse: (id) => canUseProvider(get().providers, id),
}));
