import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const currentInfo = {
  setProvider: unbuiltRequest<[kind: string, provider: string, opts?: Fields]>('currentInfo:setProvider', 3),
  getProvider: unbuiltRequest<[kind: string]>('currentInfo:getProvider', 1),
  test: unbuiltRequest<[kind: string]>('currentInfo:test', 1),
};
