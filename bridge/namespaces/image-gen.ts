import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const imageGen = {
  setProvider: unbuiltRequest<[provider: string, opts?: Fields]>('imageGen:setProvider', 2),
  getProvider: unbuiltRequest<[]>('imageGen:getProvider', 0),
  test: unbuiltRequest<[]>('imageGen:test', 0),
};
