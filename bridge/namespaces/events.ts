import { packedRequest, request } from '../declare';
import type { Fields } from '../records/common';

export const events = {
  list: packedRequest<[filter?: Fields], [filter: Fields]>('events:list', (filter) => [filter ?? {}]),
  get: request<[id: string]>('events:get', 1),
  timeline: request<[filter?: Fields]>('events:timeline', 1),
};
