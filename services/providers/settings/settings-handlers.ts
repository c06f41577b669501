/*
 * Ties each settings request of the bridge to the function that answers it. Most requests go
 * straight to the key and settings modules, which do the work; the rest are adapted here, by
 * filling in a fixed provider or cutting a result down to what the request promises.
 */
import { settings } from '#bridge';
import { desktop } from '#platform';
import { handle } from '#services/base';
import { grantPlaintextConsent, hasPlaintextConsent } from '#services/settings';
import { requireProvider } from '../endpoints/resolve-provider';
import * as keys from '../keys/keys';
import { validateProviderKeyDetailed } from '../keys/validate-key';
import { changeSettings, readLayeredSettings } from './app-settings';

export function registerSettingsHandlers(): void {
  handle(settings.get, readLayeredSettings);
  handle(settings.set, changeSettings);

  handle(settings.saveProviderKey, keys.saveProviderKey);
  handle(settings.hasProviderKey, keys.hasProviderKey);
  // The id is resolved first, so an unknown one fails before a key is looked up or a request goes
  // out.
  handle(settings.testProviderKey, (id) => validateProviderKeyDetailed(requireProvider(id).id));
  handle(settings.deleteProviderKey, keys.deleteProviderKey);
  handle(settings.listProviderKeys, keys.listProviderKeys);

  handle(settings.listSearchProviderKeys, keys.listSearchProviderKeys);
  handle(settings.saveSearchProviderKey, keys.saveSearchProviderKey);
  handle(settings.deleteSearchProviderKey, keys.deleteSearchProviderKey);

  // The older requests know of one provider only.
  handle(settings.saveApiKey, (key) => keys.saveProviderKey('deepseek', key));
  handle(settings.hasApiKey, () => keys.hasProviderKey('deepseek'));
  // This request answers with a bare boolean, so the details of a failed check are dropped.
  handle(settings.testApiKey, async () => (await validateProviderKeyDetailed('deepseek')).ok);
  handle(settings.deleteApiKey, () => keys.deleteProviderKey('deepseek'));

  handle(settings.saveGoogleCredentials, keys.saveGoogleCredentials);

  // Asks the store again: the keyring may have been unlocked since the start.
  handle(settings.isEncryptionAvailable, () => desktop().secrets.refresh());
  handle(settings.grantPlaintextConsent, grantPlaintextConsent);
  handle(settings.hasPlaintextConsent, hasPlaintextConsent);
}
