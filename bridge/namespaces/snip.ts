import { request, signal } from '../declare';
import type { Fields } from '../records/common';

export const snip = {
  stats: request<[]>('snip:stats', 0),
  recent: request<[payload: Fields]>('snip:recent', 1),
  listFilters: request<[]>('snip:listFilters', 0),
  setEnabled: request<[payload: Fields]>('snip:setEnabled', 1),
  setVerbose: request<[payload: Fields]>('snip:setVerbose', 1),
  reloadFilters: request<[]>('snip:reloadFilters', 0),
  discover: request<[payload: Fields]>('snip:discover', 1),
  clearHistory: request<[]>('snip:clearHistory', 0),
  openFilterDir: request<[]>('snip:openFilterDir', 0),
  onFiltersChanged: signal('snip:filters-changed'),
};
