import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const webTools = {
  setProvider: unbuiltRequest<[provider: string, opts?: Fields]>('webTools:setProvider', 2),
  getProvider: unbuiltRequest<[]>('webTools:getProvider', 0),
  testAdapter: unbuiltRequest<[]>('webTools:testAdapter', 0),
  deleteKey: unbuiltRequest<[provider: string]>('webTools:deleteKey', 1),
};
