/*
 * Holds the filter data in one zustand store and wraps the back-end calls, so that a failed answer
 * becomes the `error` text. `loadAll` replaces three parts together, while `loadDiscover` runs on
 * its own with its own period. Reloading filters and clearing history end by loading again, so the
 * page follows the back end.
 */
import { create } from 'zustand';
import type { IpcResult, SnipDiscoverySuggestion, SnipFilterListing, SnipRecentEvent, SnipStats } from '#bridge';
import { request } from '#ui/state';

const LIST_LIMIT = 20;

/** Outlives the page, which so has figures to show while it loads new ones. */
interface SnipStore {
  stats: SnipStats | null;
  recent: SnipRecentEvent[];
  filters: SnipFilterListing[];
  /** Null until the first answer. */
  suggestions: SnipDiscoverySuggestion[] | null;
  /** How far back the suggestions look. */
  sinceDays: number;
  /**
   * Covers `loadAll` only; `loadDiscover` leaves it alone.
   */
  loading: boolean;
  /** Of the last request that failed since `loadAll` began. */
  error: string | null;
  loadAll(): Promise<void>;
  loadDiscover(sinceDays: number): Promise<void>;
  reloadFilters(): Promise<void>;
  clearHistory(): Promise<void>;
  openFilterDir(): Promise<void>;
}

export const useSnipStore = create<SnipStore>((set, get) => {
  // Undefined means that the request failed and `error` is set, so callers need a default or a
  // check.
  async function ask<Data>(sent: Promise<IpcResult<Data>>): Promise<Data | undefined> {
    const answer = await request(sent);
    if (answer.success) return answer.data;
    set({ error: answer.error });
  }

  return {
    stats: null,
    recent: [],
    filters: [],
    suggestions: null,
    sinceDays: 7,
    loading: false,
    error: null,

    async loadAll() {
      const { snip } = window.api;
      set({ loading: true, error: null });
      // The defaults replace undefined, so one failed request leaves its own part empty and the
      // other two still arrive.
      const [stats = null, recent = [], filters = []] = await Promise.all([
        ask(snip.stats()),
        ask(snip.recent({ limit: LIST_LIMIT })),
        ask(snip.listFilters()),
      ]);
      set({ stats, recent, filters, loading: false });
    },

    async loadDiscover(sinceDays) {
      set({ sinceDays });
      const found = await ask(window.api.snip.discover({ sinceDays, limit: LIST_LIMIT }));
      // Drops a late answer: after a switch from 7 to 90 days, the answer for 7 no longer matches
      // and is ignored.
      if (get().sinceDays === sinceDays) set({ suggestions: found?.suggestions ?? [] });
    },

    async reloadFilters() {
      if (await ask(window.api.snip.reloadFilters())) await get().loadAll();
    },

    async clearHistory() {
      // Only undefined marks a failure; other falsy data still leads to the reload.
      if ((await ask(window.api.snip.clearHistory())) === undefined) return;
      const { loadAll, loadDiscover, sinceDays } = get();
      await Promise.all([loadAll(), loadDiscover(sinceDays)]);
    },

    async openFilterDir() {
      await ask(window.api.snip.openFilterDir());
    },
  };
});
