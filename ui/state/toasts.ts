import { create } from 'zustand';

type ToastType = 'success' | 'warning' | 'error' | 'info';

export interface Toast {
  id: string;
  type: ToastType;
  message: string;
}

interface ToastStore {
  /** On screen, oldest first. */
  toasts: Toast[];
  /** Everything that was shown, newest first. */
  history: Toast[];
  show(type: ToastType, message: string, durationMs?: number): void;
  dismiss(id: string): void;
}

/** Bad news takes longer to read, and comes when the user looks elsewhere. */
const DURATION_MS: Record<ToastType, number> = { success: 4000, info: 4000, warning: 6000, error: 8000 };
const MAX_ON_SCREEN = 5;
const MAX_HISTORY = 50;

const timers = new Map<string, ReturnType<typeof setTimeout>>();
let shownCount = 0;

export const useToastStore = create<ToastStore>((set, get) => ({
  toasts: [],
  history: [],

  show(type, message, durationMs = DURATION_MS[type]) {
    // One failure often arrives by two roads, as an event and as an answer. The notice then only stays longer.
    const { toasts, history, dismiss } = get();
    const twin = toasts.find((shown) => shown.type === type && shown.message === message);
    const notice = twin ?? { id: String(++shownCount), type, message };
    if (!twin) {
      set({ toasts: [...toasts, notice].slice(-MAX_ON_SCREEN), history: [notice, ...history].slice(0, MAX_HISTORY) });
    }
    clearTimeout(timers.get(notice.id));
    timers.set(notice.id, setTimeout(dismiss, durationMs, notice.id));
  },

  dismiss(id) {
    clearTimeout(timers.get(id));
    timers.delete(id);
    set({ toasts: get().toasts.filter((shown) => shown.id !== id) });
  },
}));

const showAs = (type: ToastType) => (message: string, durationMs?: number) =>
  useToastStore.getState().show(type, message, durationMs);

/** Tells the user about an outcome without a dialog. */
export const toast = {
  success: showAs('success'),
  warning: showAs('warning'),
  error: showAs('error'),
  info: showAs('info'),
};
