/*
 * Selects, reads and tests the web tools provider and deletes a provider's key.
 */
import { request } from '../declare';
import type { WebToolsOptions, WebToolsSnapshot, WebToolsTestResult } from '../records/web-services';

/**
 * setProvider answers only the provider name; the fuller snapshot comes from getProvider.
 */
export const webTools = {
  setProvider: request<[provider: string, opts?: WebToolsOptions], { provider: string }>('webTools:setProvider', 2),
  getProvider: request<[], WebToolsSnapshot>('webTools:getProvider', 0),
  testAdapter: request<[], WebToolsTestResult>('webTools:testAdapter', 0),
  deleteKey: request<[provider: string], null>('webTools:deleteKey', 1),
};
