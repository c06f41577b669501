import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const update = {
  restart: request<[]>('update:restart', 0),
  check: request<[]>('update:check', 0),
  onAvailable: event<Fields>('update:available'),
  onDownloaded: event<Fields>('update:downloaded'),
};
