import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const shellBg = {
  spawn: request<[args: Fields]>('shell:bg:spawn', 1),
  list: request<[]>('shell:bg:list', 0),
  get: request<[processId: string]>('shell:bg:get', 1),
  kill: request<[processId: string]>('shell:bg:kill', 1),
  destroy: request<[processId: string]>('shell:bg:destroy', 1),
  onLine: event<Fields>('shell:bg:line'),
  onExit: event<Fields>('shell:bg:exit'),
};
