import { create } from 'zustand';
import {
  type BrokenMemoryLink,
  firstFreeName,
  type LegacyMemoryEntry,
  type MemoryFile,
  type MemoryType,
  type MemoryWriteInput,
  memorySlug,
} from '#bridge';
import { derived, toggled } from './lists';
import { request, requestOrToast } from './request';

type MemoryCounts = Record<MemoryType | 'all', number>;

/** A failure becomes a toast and a null or false answer. Only `importMemories` throws. */
interface MemoryStore {
  /** The memories by number, oldest first. */
  memories: LegacyMemoryEntry[];
  /** The same memories as files, the one changed last first. */
  entries: MemoryFile[];
  /** Those of the default project. */
  brokenLinks: BrokenMemoryLink[];
  loading: boolean;
  /** Ids of `memories` by task, for the life of the window. */
  pinnedByConversation: Record<string, number[]>;

  loadMemories(): Promise<void>;
  loadBrokenLinks(): Promise<void>;
  receiveMemory(memory: LegacyMemoryEntry): void;
  receiveChanged(entries: MemoryFile[]): void;

  addMemory(text: string): Promise<LegacyMemoryEntry | null>;
  /** Go on with the name in the answer, which may have gained a number. */
  writeMemory(input: MemoryWriteInput): Promise<MemoryFile | null>;
  deleteEntry(name: string): Promise<boolean>;
  duplicateEntry(name: string): Promise<MemoryFile | null>;

  clearAll(): Promise<void>;
  exportMemories(): Promise<string | null>;
  importMemories(json: string): Promise<void>;

  toggleMemoryPin(conversationId: string, id: number): void;
  /** The same object until a memory changes, so a selector may call it. */
  countsByType(): MemoryCounts;
}

/** Every write pushes the list of files. What follows from it is loaded once for a whole burst of writes. */
const RELOAD_MS = 200;
let reloadIsDue = false;

export const useMemoryStore = create<MemoryStore>((set, get) => ({
  memories: [],
  entries: [],
  brokenLinks: [],
  loading: false,
  pinnedByConversation: {},

  async loadMemories() {
    set({ loading: true });
    const [numbered, files] = await Promise.all([
      requestOrToast(window.api.memory.list(), 'Failed to load memory'),
      request(window.api.memory.list({})),
    ]);
    // One request answers both shapes: files when it is given a filter, numbered entries when not.
    set({
      ...(numbered.success && { memories: numbered.data as LegacyMemoryEntry[] }),
      ...(files.success && { entries: files.data as MemoryFile[] }),
      loading: false,
    });
    await get().loadBrokenLinks();
  },

  async loadBrokenLinks() {
    const answer = await request(window.api.memory.listBrokenLinks());
    if (answer.success) set({ brokenLinks: answer.data });
  },

  receiveMemory(memory) {
    if (!get().memories.some(({ id }) => id === memory.id)) set({ memories: [...get().memories, memory] });
  },

  receiveChanged(entries) {
    set({ entries });
    if (reloadIsDue) return;
    reloadIsDue = true;
    setTimeout(() => {
      reloadIsDue = false;
      void get().loadMemories();
    }, RELOAD_MS);
  },

  async addMemory(text) {
    if (!text.trim()) return null;
    const answer = await requestOrToast(window.api.memory.add(text.trim()), 'Failed to add memory');
    if (!answer.success) return null;
    get().receiveMemory(answer.data);
    void get().loadMemories();
    return answer.data;
  },

  async writeMemory(input) {
    const answer = await requestOrToast(window.api.memory.write(input), 'Failed to write memory');
    if (!answer.success) return null;
    await get().loadMemories();
    return answer.data;
  },

  async deleteEntry(name) {
    const { success } = await requestOrToast(window.api.memory.delete(name), 'Failed to delete memory');
    if (success) await get().loadMemories();
    return success;
  },

  async duplicateEntry(original) {
    const { entries, writeMemory } = get();
    const source = entries.find((entry) => entry.name === original);
    if (!source) return null;
    // The name is chosen as it will be stored. Were it cut or changed afterwards, the copy could replace a memory.
    const isTaken = (slug: string) => entries.some((entry) => memorySlug(entry.name) === slug);
    const name = firstFreeName(memorySlug(original), isTaken, '_copy');
    return writeMemory({ name, type: source.type, description: source.description, body: source.body });
  },

  async clearAll() {
    const { memories } = get();
    set({ memories: [], entries: [], brokenLinks: [] });
    const { success } = await requestOrToast(window.api.memory.clear(), 'Failed to clear memory');
    if (!success) set({ memories });
    await get().loadMemories();
  },

  async exportMemories() {
    const answer = await requestOrToast(window.api.memory.export(), 'Failed to export memory');
    return answer.success ? answer.data : null;
  },

  async importMemories(json) {
    const list: unknown = JSON.parse(json);
    if (!Array.isArray(list)) throw new Error('Import JSON must be an array');
    const answer = await request(window.api.memory.import(list));
    if (!answer.success) throw new Error(answer.error);
    await get().loadMemories();
  },

  toggleMemoryPin(conversationId, id) {
    const { pinnedByConversation: byTask } = get();
    set({ pinnedByConversation: { ...byTask, [conversationId]: toggled(byTask[conversationId] ?? [], id) } });
  },

  countsByType: () => countsOf(get().entries),
}));

const countsOf = derived((entries: MemoryFile[]) => {
  const counts: MemoryCounts = { all: entries.length, user: 0, feedback: 0, project: 0, reference: 0 };
  for (const { type } of entries) counts[type]++;
  return counts;
});
