import { request } from '../declare';
import type { Fields } from '../records/common';

export const statusline = {
  get: request<[]>('statusline:get', 0),
  set: request<[input: Fields]>('statusline:set', 1),
  availableSlots: request<[]>('statusline:availableSlots', 0),
};
