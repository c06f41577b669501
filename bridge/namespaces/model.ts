import { packedRequest, request } from '../declare';
import type { Fields } from '../records/common';

export const model = {
  list: request<[]>('model:list', 0),
  listProviders: request<[]>('model:listProviders', 0),
  getActive: request<[]>('model:getActive', 0),
  setActive: request<[id: string]>('model:setActive', 1),
  addCustom: request<[model: Fields]>('model:addCustom', 1),
  removeCustom: request<[id: string]>('model:removeCustom', 1),
  verifyCatalog: request<[]>('model:verifyCatalog', 0),
  listLive: request<[provider: string]>('model:listLive', 1),
  importLive: packedRequest<[provider: string, ids: string[]], [input: { provider: string; ids: string[] }]>(
    'model:importLive',
    (provider, ids) => [{ provider, ids }],
  ),
};
