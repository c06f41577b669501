/*
 * Holds the loops that `window.api.loops` reports, for views to read. Creating, pausing, resuming
 * or stopping a loop sends the request and, once it succeeds, reloads the whole list. Removing one
 * hides it locally without a reload. Backlogs are not kept here: those calls go straight through
 * to the API. A reload counter and a set of deleted ids, both outside the store, keep late answers
 * from undoing newer state.
 */
import { create } from 'zustand';
import type { IpcResult, Loop, LoopBacklogItem, LoopInput } from '#bridge';
import { request, requestOrToast } from './request';

/** A change that fails shows a toast. */
interface LoopsStore {
  /** Newest first. */
  loops: Loop[];
  /** Why the last load failed. The list stays as it was. */
  error: string | null;
  refresh(): Promise<void>;
  create(input: LoopInput): Promise<Loop | null>;
  pause(id: string): Promise<void>;
  resume(id: string): Promise<void>;
  stop(id: string, reason?: string): Promise<void>;
  remove(id: string): Promise<void>;
  /**
   * A failed request gives an empty list too.
   */
  listBacklog(loopId: string): Promise<LoopBacklogItem[]>;
  /** Whether the tasks were added. */
  enqueue(loopId: string, tasks: string[]): Promise<boolean>;
  reorderBacklog(loopId: string, orderedIds: string[]): Promise<void>;
  removeBacklog(itemId: string): Promise<void>;
}

const LIST_LIMIT = 100;

/** Of overlapping reloads only the last counts. */
let reloads = 0;
/** A reload that began before a deletion still lists the loop. */
const deletedIds = new Set<string>();

export const useLoopsStore = create<LoopsStore>((set, get) => {
  // Lists from a reload and from a removal both pass through here, so a deleted id stays hidden
  // whichever answer comes last.
  const show = (loops: Loop[]) => set({ loops: loops.filter(({ id }) => !deletedIds.has(id)) });

  async function change(sent: Promise<IpcResult>, failure: string): Promise<void> {
    if ((await requestOrToast(sent, failure)).success) await get().refresh();
  }

  return {
    loops: [],
    error: null,

    async refresh() {
      const reload = ++reloads;
      const answer = await request(window.api.loops.listLoops({ limit: LIST_LIMIT }));
      // If reloads 4 and 5 overlap, the answer to 4 finds the counter at 5 and is dropped, its
      // error included. This holds even when 5 fails.
      if (reload !== reloads) return;
      if (answer.success) show(answer.data);
      set({ error: answer.success ? null : answer.error });
    },

    async create(input) {
      const answer = await requestOrToast(window.api.loops.create(input), 'Create loop failed');
      if (!answer.success) return null;
      // The caller gets the new loop only after the reload has ended, and gets it even if that
      // reload failed.
      await get().refresh();
      return answer.data;
    },

    pause: (id) => change(window.api.loops.pause(id), 'Pause failed'),
    resume: (id) => change(window.api.loops.resume(id), 'Resume failed'),
    stop: (id, reason) => change(window.api.loops.stop(id, reason), 'Stop failed'),

    async remove(id) {
      const { success } = await requestOrToast(window.api.loops.deleteLoop(id), 'Delete failed');
      if (!success) return;
      // Has to come before `show`, which filters by this set.
      deletedIds.add(id);
      show(get().loops);
    },

    async listBacklog(loopId) {
      const answer = await request(window.api.loops.listBacklog(loopId));
      return answer.success ? answer.data : [];
    },

    async enqueue(loopId, tasks) {
      return (await requestOrToast(window.api.loops.enqueue(loopId, tasks), 'Enqueue failed')).success;
    },

    async reorderBacklog(loopId, orderedIds) {
      await request(window.api.loops.reorderBacklog(loopId, orderedIds));
    },

    async removeBacklog(itemId) {
      await request(window.api.loops.removeBacklog(itemId));
    },
  };
});
