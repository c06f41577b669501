/*
 * Reports on snip activity, switches its options and manages its filters. onFiltersChanged is a
 * bare signal, so a listener has to call listFilters to learn what changed.
 */
import { request, signal } from '../declare';
import type { FilterReloadResult, SnipDiscovery, SnipFilterListing, SnipRecentEvent, SnipStats } from '../records/snip';

/**
 * Payloads are optional as a whole, even for setEnabled and setVerbose, so rely on the state in
 * the answer.
 */
export const snip = {
  stats: request<[], SnipStats>('snip:stats', 0),
  recent: request<[payload?: { limit?: number }], SnipRecentEvent[]>('snip:recent', 1),
  listFilters: request<[], SnipFilterListing[]>('snip:listFilters', 0),
  setEnabled: request<[payload?: { enabled: boolean }], { enabled: boolean }>('snip:setEnabled', 1),
  setVerbose: request<[payload?: { verbose: boolean }], { verbose: boolean }>('snip:setVerbose', 1),
  reloadFilters: request<[], FilterReloadResult>('snip:reloadFilters', 0),
  discover: request<[payload?: { sinceDays?: number; limit?: number }], SnipDiscovery>('snip:discover', 1),
  clearHistory: request<[], null>('snip:clearHistory', 0),
  openFilterDir: request<[], string>('snip:openFilterDir', 0),
  onFiltersChanged: signal('snip:filters-changed'),
};
