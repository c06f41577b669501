import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const statusline = {
  get: unbuiltRequest<[]>('statusline:get', 0),
  set: unbuiltRequest<[input: Fields]>('statusline:set', 1),
  availableSlots: unbuiltRequest<[]>('statusline:availableSlots', 0),
};
