/*
 * Reads and writes application settings and manages three groups of stored keys: those of model
 * providers, a single key without a provider name, and those of search providers. Keys go in
 * through the save calls; the has and test calls report on them without taking the key itself.
 */
import { request } from '../declare';
import type { KeyValidationResult, ProviderKeyStatus, SearchProviderKeyStatus } from '../records/models';
import type { AppSettings } from '../records/settings';

/**
 * A newly typed key has to be saved before it can be tested, because the test calls have no
 * parameter for it. testProviderKey answers a result record, testApiKey only a boolean. set takes
 * just the fields to change and answers null, so the merged settings come from get.
 */
export const settings = {
  get: request<[], AppSettings>('settings:get', 0),
  set: request<[partial: Partial<AppSettings>], null>('settings:set', 1),
  listProviderKeys: request<[], ProviderKeyStatus[]>('settings:listProviderKeys', 0),
  saveProviderKey: request<[provider: string, key: string], null>('settings:saveProviderKey', 2),
  hasProviderKey: request<[provider: string], boolean>('settings:hasProviderKey', 1),
  testProviderKey: request<[provider: string], KeyValidationResult>('settings:testProviderKey', 1),
  deleteProviderKey: request<[provider: string], null>('settings:deleteProviderKey', 1),
  saveApiKey: request<[key: string], null>('settings:saveApiKey', 1),
  hasApiKey: request<[], boolean>('settings:hasApiKey', 0),
  testApiKey: request<[], boolean>('settings:testApiKey', 0),
  saveGoogleCredentials: request<[clientId: string, clientSecret: string], null>('settings:saveGoogleCredentials', 2),
  deleteApiKey: request<[], null>('settings:deleteApiKey', 0),
  isEncryptionAvailable: request<[], boolean>('settings:isEncryptionAvailable', 0),
  grantPlaintextConsent: request<[], null>('settings:grantPlaintextConsent', 0),
  hasPlaintextConsent: request<[], boolean>('settings:hasPlaintextConsent', 0),
  listSearchProviderKeys: request<[], SearchProviderKeyStatus[]>('settings:listSearchProviderKeys', 0),
  saveSearchProviderKey: request<[provider: string, key: string], null>('settings:saveSearchProviderKey', 2),
  deleteSearchProviderKey: request<[provider: string], null>('settings:deleteSearchProviderKey', 1),
};
