// The settings file can be edited by hand, so these readers trust no value: what is malformed counts as absent.

import { CUSTOM_PROVIDER_ID_RE, FIXED_KEY_NAMES, isHttpUrl, type ProviderDescriptor } from '#bridge';
import { isRecord, trimmedText } from '#services/base';
import { readSetting } from '#services/settings';
import { PROVIDERS } from './provider-table';

const MIN_STREAM_INACTIVITY_MS = 5000;

/** How long a stream may stay silent; 0 means for ever. */
export function readStreamInactivityMs(): number {
  const limit = readSetting('streamInactivityMs');
  return limit <= 0 ? 0 : Math.max(limit, MIN_STREAM_INACTIVITY_MS);
}

export function readBaseUrlOverride(providerId: string): string | null {
  const override = readSetting('providerBaseUrlOverrides')[providerId];
  return isHttpUrl(override) ? override : null;
}

/** Of two entries with one id the later holds, at the place of the earlier. */
export function readCustomProviderDescriptors(): Map<string, ProviderDescriptor> {
  const descriptors = new Map<string, ProviderDescriptor>();
  for (const { id, label, baseURL, requiresKey } of readSetting('customProviders').filter(isRecord)) {
    if (!isFreeProviderId(id) || !isHttpUrl(baseURL)) continue;
    const keyOptional = requiresKey !== true;
    descriptors.set(id, { id, label: trimmedText(label) || id, baseURL, keyEnv: id, docsUrl: '', keyOptional });
  }
  return descriptors;
}

/**
 * A provider's key is stored under its id. An endpoint called "encryption" would be sent the database's
 * passphrase, and saving its key would replace that passphrase.
 */
function isFreeProviderId(id: unknown): id is string {
  if (typeof id !== 'string' || !CUSTOM_PROVIDER_ID_RE.test(id)) return false;
  return !PROVIDERS.has(id) && !FIXED_KEY_NAMES.includes(id);
}
