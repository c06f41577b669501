import { afterEach, beforeEach } from 'vitest';
import { patchSettings } from '#services/settings';
import { type ProviderOptions, type ScriptedProvider, startScriptedProvider } from '../provider/server';

export * from '../provider/server';

/**
 * Gives every test of the file a fresh scripted provider, strict unless told otherwise, entered in the settings as
 * the endpoint "gpu-box" with the active model `provider.model`. Call it after `useDesktop` or `useDatabase`.
 */
export function useProvider(options?: ProviderOptions): ScriptedProvider {
  const current = {} as ScriptedProvider;
  beforeEach(async () => {
    Object.assign(current, await startScriptedProvider({ strict: true, ...options }));
    patchSettings(current.settings);
  });
  afterEach(() => current.close());
  return current;
}
