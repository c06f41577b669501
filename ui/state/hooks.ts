/*
 * Holds the hooks that the bridge lists, plus the latest test result. A successful create, update
 * or delete reloads the whole list instead of patching it, so the store keeps no merge logic of
 * its own.
 */
import { create } from 'zustand';
import type { HookEvent, HookInput, HookPatch, HookRecord, HookTestRequest, HookTestResult } from '#bridge';
import { request } from './request';

/** The user's lifecycle hooks. A failure is answered as null or false, for the caller to report. */
interface HooksStore {
  hooks: HookRecord[];
  loaded: boolean;
  /**
   * The tested code and event stay beside the result, so a view can tell which input it belongs
   * to.
   */
  lastTest: { code: string; event: HookEvent; result: HookTestResult } | null;
  load(): Promise<void>;
  create(input: HookInput): Promise<HookRecord | null>;
  update(id: string, patch: HookPatch): Promise<boolean>;
  remove(id: string): Promise<boolean>;
  test(input: HookTestRequest): Promise<HookTestResult | null>;
  clearLastTest(): void;
}

export const useHooksStore = create<HooksStore>((set, get) => ({
  hooks: [],
  loaded: false,
  lastTest: null,

  async load() {
    const answer = await request(window.api.hooks.list());
    // A failed load keeps the previous list, and `loaded` stays false until a first success.
    if (answer.success) set({ hooks: answer.data, loaded: true });
  },

  async create(input) {
    const answer = await request(window.api.hooks.create(input));
    if (!answer.success) return null;
    // Awaited so that the caller finds the new list in place. If only this reload fails, the
    // created record is still returned.
    await get().load();
    return answer.data;
  },

  async update(id, patch) {
    const { success } = await request(window.api.hooks.update(id, patch));
    if (success) await get().load();
    return success;
  },

  async remove(id) {
    const { success } = await request(window.api.hooks.delete(id));
    if (success) await get().load();
    return success;
  },

  async test(input) {
    const answer = await request(window.api.hooks.test(input));
    if (!answer.success) return null;
    set({ lastTest: { code: input.code, event: input.event, result: answer.data } });
    return answer.data;
  },

  clearLastTest: () => set({ lastTest: null }),
}));
