// The work that runs beside the chat, in all tasks, and what the user has chosen in the views that show it.

import { create } from 'zustand';
import type { AgentRun, Automation, HookRecord, IpcResult, LoopWakeup } from '#bridge';
import { decodeFlag, decodeIds, persisted, STORAGE_KEYS } from './layout';
import { toggled } from './lists';
import { request } from './request';

const RECENT_COUNT = 30;
/** The back end answers no more at once. */
const MAX_PENDING_WAKEUPS = 500;
const MAX_READ_IDS = 1000;

interface ActivityLists {
  /** Every running one, then the rest of the most recently started. */
  agentRuns: AgentRun[];
  automations: Automation[];
  /** The pending ones as they fall due, then the most recent of the others. */
  wakeups: LoopWakeup[];
  hooks: HookRecord[];
}

interface ActivityStore extends ActivityLists {
  /** Why a load failed, since the last full refresh began. The list stays as it was. */
  error: string | null;
  /** The completions that the user has opened from the attention list, oldest first. */
  readIds: string[];
  /** The entries of the watching tray, in the order of pinning. */
  pinnedIds: string[];
  collapsed: boolean;

  refresh(): Promise<void>;
  refreshAgents(): Promise<void>;
  refreshAutomations(): Promise<void>;
  refreshWakeups(): Promise<void>;
  refreshHooks(): Promise<void>;
  stopAgent(id: string): Promise<boolean>;
  /** Answers false also when the wake-up has fired meanwhile. */
  cancelWakeup(id: string): Promise<boolean>;
  markRead(id: string): void;
  togglePinned(id: string): void;
  setCollapsed(collapsed: boolean): void;
}

const stored = {
  readIds: persisted(STORAGE_KEYS.activityReadIds, decodeIds, []),
  pinnedIds: persisted(STORAGE_KEYS.activityPinnedIds, decodeIds, []),
  collapsed: persisted(STORAGE_KEYS.activityCollapsed, decodeFlag, true),
};

export const useActivityStore = create<ActivityStore>((set, get) => {
  let loadCount = 0;
  /** By list, the number of the newest load that has ended. An older one would show a stopped run as running. */
  const newestLoad = { agentRuns: 0, automations: 0, wakeups: 0, hooks: 0 };

  /** Joins the answers to one list. A row that comes twice has its first place and its later content. */
  async function load<List extends keyof ActivityLists>(
    list: List,
    ...sent: Promise<IpcResult<ActivityLists[List][number][]>>[]
  ): Promise<void> {
    const number = ++loadCount;
    const answers = await Promise.all(sent.map(request));
    if (number < newestLoad[list]) return;
    newestLoad[list] = number;

    const rows = new Map<string, unknown>();
    for (const answer of answers) {
      if (!answer.success || !Array.isArray(answer.data)) {
        return set({ error: (!answer.success && answer.error) || 'Activity could not be loaded' });
      }
      for (const row of answer.data) rows.set(row.id, row);
    }
    // Most refreshes find nothing new, and then no view need be drawn again.
    const fresh = [...rows.values()];
    if (JSON.stringify(fresh) !== JSON.stringify(get()[list])) set({ [list]: fresh });
  }

  return {
    agentRuns: [],
    automations: [],
    wakeups: [],
    hooks: [],
    error: null,
    readIds: stored.readIds.read(),
    pinnedIds: stored.pinnedIds.read(),
    collapsed: stored.collapsed.read(),

    async refresh() {
      if (get().error) set({ error: null });
      const { refreshAgents, refreshAutomations, refreshWakeups, refreshHooks } = get();
      await Promise.all([refreshAgents(), refreshAutomations(), refreshWakeups(), refreshHooks()]);
    },

    refreshAgents: () =>
      load('agentRuns', window.api.tasks.list({ status: 'running' }), window.api.tasks.list({ limit: RECENT_COUNT })),

    refreshAutomations: () => load('automations', window.api.automations.list()),

    refreshWakeups: () =>
      load(
        'wakeups',
        window.api.loops.list({ status: 'pending', limit: MAX_PENDING_WAKEUPS }),
        window.api.loops.list({ status: ['fired', 'cancelled', 'error'], newestFirst: true, limit: RECENT_COUNT }),
      ),

    refreshHooks: () => load('hooks', window.api.hooks.list()),

    async stopAgent(id) {
      const { success } = await request(window.api.tasks.stop(id));
      if (success) await get().refreshAgents();
      return success;
    },

    async cancelWakeup(id) {
      const answer = await request(window.api.loops.cancel(id));
      if (answer.success) await get().refreshWakeups();
      return answer.success && answer.data.cancelled;
    },

    markRead(id) {
      const readIds = [...get().readIds.filter((read) => read !== id), id].slice(-MAX_READ_IDS);
      stored.readIds.write(readIds);
      set({ readIds });
    },

    togglePinned(id) {
      const pinnedIds = toggled(get().pinnedIds, id);
      stored.pinnedIds.write(pinnedIds);
      set({ pinnedIds });
    },

    setCollapsed(collapsed) {
      stored.collapsed.write(collapsed);
      set({ collapsed });
    },
  };
});
