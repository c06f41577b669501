import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const update = {
  restart: unbuiltRequest<[]>('update:restart', 0),
  check: unbuiltRequest<[]>('update:check', 0),
  onAvailable: event<Fields>('update:available'),
  onDownloaded: event<Fields>('update:downloaded'),
};
