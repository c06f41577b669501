import { request } from '../declare';
import type { Fields } from '../records/common';

export const settings = {
  get: request<[]>('settings:get', 0),
  set: request<[partial: Fields]>('settings:set', 1),
  listProviderKeys: request<[]>('settings:listProviderKeys', 0),
  saveProviderKey: request<[provider: string, key: string]>('settings:saveProviderKey', 2),
  hasProviderKey: request<[provider: string]>('settings:hasProviderKey', 1),
  testProviderKey: request<[provider: string]>('settings:testProviderKey', 1),
  deleteProviderKey: request<[provider: string]>('settings:deleteProviderKey', 1),
  saveApiKey: request<[key: string]>('settings:saveApiKey', 1),
  hasApiKey: request<[]>('settings:hasApiKey', 0),
  testApiKey: request<[]>('settings:testApiKey', 0),
  saveGoogleCredentials: request<[clientId: string, clientSecret: string]>('settings:saveGoogleCredentials', 2),
  deleteApiKey: request<[]>('settings:deleteApiKey', 0),
  isEncryptionAvailable: request<[]>('settings:isEncryptionAvailable', 0),
  grantPlaintextConsent: request<[]>('settings:grantPlaintextConsent', 0),
  hasPlaintextConsent: request<[]>('settings:hasPlaintextConsent', 0),
  listSearchProviderKeys: request<[]>('settings:listSearchProviderKeys', 0),
  saveSearchProviderKey: request<[provider: string, key: string]>('settings:saveSearchProviderKey', 2),
  deleteSearchProviderKey: request<[provider: string]>('settings:deleteSearchProviderKey', 1),
};
