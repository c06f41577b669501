// The tasks visited in this window, for the back and forward buttons.

import { create } from 'zustand';

export const MAX_HISTORY = 50;

interface NavHistoryStore {
  /** Task ids, oldest first. */
  stack: string[];
  /** Where in `stack` the user stands; -1 when nowhere. */
  index: number;
  /** A step back or forward is selecting its task, which must not count as a visit. */
  replaying: boolean;
  push(id: string): void;
  canGoBack(): boolean;
  canGoForward(): boolean;
  /** Both only move the position. Selecting the task they answer is the caller's work. */
  goBack(): string | null;
  goForward(): string | null;
  /** Drops every task that is not among these. */
  retain(ids: string[]): void;
  startReplay(): void;
  endReplay(): void;
}

export const useNavHistoryStore = create<NavHistoryStore>((set, get) => {
  function step(direction: -1 | 1): string | null {
    const index = get().index + direction;
    set({ index });
    return get().stack[index] ?? null;
  }

  return {
    stack: [],
    index: -1,
    replaying: false,

    push(id) {
      const { stack, index, replaying } = get();
      if (replaying || stack[index] === id) return;
      const visited = [...stack.slice(0, index + 1), id].slice(-MAX_HISTORY);
      set({ stack: visited, index: visited.length - 1 });
    },

    canGoBack: () => get().index > 0,
    canGoForward: () => get().index >= 0 && get().index < get().stack.length - 1,
    goBack: () => (get().canGoBack() ? step(-1) : null),
    goForward: () => (get().canGoForward() ? step(1) : null),

    retain(ids) {
      const { stack, index } = get();
      const existing = new Set(ids);
      const kept = (entries: string[]) => entries.filter((id) => existing.has(id));
      set({ stack: kept(stack), index: kept(stack.slice(0, index + 1)).length - 1 });
    },

    startReplay: () => set({ replaying: true }),
    endReplay: () => set({ replaying: false }),
  };
});
