import { request } from '../declare';
import type { Fields } from '../records/common';

export const currentInfo = {
  setProvider: request<[kind: string, provider: string, opts?: Fields]>('currentInfo:setProvider', 3),
  getProvider: request<[kind: string]>('currentInfo:getProvider', 1),
  test: request<[kind: string]>('currentInfo:test', 1),
};
