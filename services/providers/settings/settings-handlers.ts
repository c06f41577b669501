import { settings } from '#bridge';
import { desktop } from '#platform';
import { handle } from '#services/base';
import { deleteKey, grantPlaintextConsent, hasKey, hasPlaintextConsent, setKey } from '#services/settings';
import { requireProvider } from '../endpoints/resolve-provider';
import { deepseekClient } from '../keys/deepseek-client';
import * as keys from '../keys/keys';
import { validateProviderKeyDetailed } from '../keys/validate-key';
import { changeSettings, readLayeredSettings } from './app-settings';

export function registerSettingsHandlers(): void {
  handle(settings.get, readLayeredSettings);
  handle(settings.set, changeSettings);

  handle(settings.saveProviderKey, keys.saveProviderKey);
  handle(settings.hasProviderKey, keys.hasProviderKey);
  handle(settings.testProviderKey, (id) => validateProviderKeyDetailed(requireProvider(id).id));
  handle(settings.deleteProviderKey, keys.deleteProviderKey);
  handle(settings.listProviderKeys, keys.listProviderKeys);

  handle(settings.listSearchProviderKeys, keys.listSearchProviderKeys);
  handle(settings.saveSearchProviderKey, keys.saveSearchProviderKey);
  handle(settings.deleteSearchProviderKey, keys.deleteSearchProviderKey);

  handle(settings.saveApiKey, (key) => {
    setKey('deepseek', String(key));
    deepseekClient.resetClient();
  });
  handle(settings.hasApiKey, () => hasKey('deepseek'));
  handle(settings.testApiKey, () => deepseekClient.validateKey());
  handle(settings.saveGoogleCredentials, keys.saveGoogleCredentials);
  handle(settings.deleteApiKey, () => {
    deleteKey('deepseek');
    deepseekClient.resetClient();
  });

  // Asks the store again: the keyring may have been unlocked since the start.
  handle(settings.isEncryptionAvailable, () => desktop().secrets.refresh());
  handle(settings.grantPlaintextConsent, grantPlaintextConsent);
  handle(settings.hasPlaintextConsent, hasPlaintextConsent);
}
