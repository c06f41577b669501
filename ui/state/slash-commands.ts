import { create } from 'zustand';
import type { SlashCommand, SlashResolution } from '#bridge';
import { request } from './request';

interface SlashCommandsStore {
  commands: SlashCommand[];
  loaded: boolean;
  load(): Promise<void>;
  /** Null for a command that the back end does not know. */
  resolve(name: string, rest?: string): Promise<SlashResolution | null>;
  /** A pushed list holds the hidden commands too. */
  applyChange(commands: SlashCommand[]): void;
}

export const useSlashCommandsStore = create<SlashCommandsStore>((set) => ({
  commands: [],
  loaded: false,

  async load() {
    const answer = await request(window.api.slash.list());
    if (answer.success) set({ commands: answer.data, loaded: true });
  },

  async resolve(name, rest = '') {
    const answer = await request(window.api.slash.resolve({ name, rest }));
    return answer.success ? answer.data : null;
  },

  applyChange: (commands) => set({ commands }),
}));
