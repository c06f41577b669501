import { create } from 'zustand';
import type { ToolStub } from '#bridge';
import { request } from './request';

interface ToolsStore {
  /** The registry's tools, in its order. */
  stubs: ToolStub[];
  loaded: boolean;
  /** A failure changes nothing. */
  loadStubs(): Promise<void>;
}

export const useToolsStore = create<ToolsStore>((set) => ({
  stubs: [],
  loaded: false,

  async loadStubs() {
    const answer = await request(window.api.tools.list());
    if (answer.success) set({ stubs: answer.data, loaded: true });
  },
}));
