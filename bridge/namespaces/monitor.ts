import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const monitor = {
  start: request<[opts?: Fields]>('monitor:start', 1),
  read: request<[streamId: string, since?: number]>('monitor:read', 2),
  stop: request<[streamId: string]>('monitor:stop', 1),
  destroy: request<[streamId: string]>('monitor:destroy', 1),
  list: request<[]>('monitor:list', 0),
  onLine: event<Fields>('monitor:line'),
  onMatched: event<Fields>('monitor:matched'),
  onExit: event<Fields>('monitor:exit'),
};
