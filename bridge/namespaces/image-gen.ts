import { request } from '../declare';
import type { Fields } from '../records/common';

export const imageGen = {
  setProvider: request<[provider: string, opts?: Fields]>('imageGen:setProvider', 2),
  getProvider: request<[]>('imageGen:getProvider', 0),
  test: request<[]>('imageGen:test', 0),
};
