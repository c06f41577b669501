import { request } from '../declare';
import type { Fields } from '../records/common';

export const webTools = {
  setProvider: request<[provider: string, opts?: Fields]>('webTools:setProvider', 2),
  getProvider: request<[]>('webTools:getProvider', 0),
  testAdapter: request<[]>('webTools:testAdapter', 0),
  deleteKey: request<[provider: string]>('webTools:deleteKey', 1),
};
