/*
 * Keeps the list of installed plugins and carries out the actions on it. The back end owns the
 * truth: no action edits the list locally, and a change shows once `loadPlugins` or a change event
 * replaces the whole array. Enabling, disabling and removing toast their own failures, while the
 * install actions hand their answer back.
 */
import { create } from 'zustand';
import type { IpcResult, LoadedPlugin } from '#bridge';
import { request, requestOrToast, toast } from '#ui/state';

interface PluginsStore {
  plugins: LoadedPlugin[];
  /** Why the last load failed. The list stays as it was. */
  error: string | null;
  loadPlugins(): Promise<void>;
  setPluginsFromEvent(plugins: LoadedPlugin[]): void;
  enable(id: string): Promise<void>;
  disable(id: string): Promise<void>;
  remove(id: string): Promise<void>;
  /** These two leave a failure to their caller, who shows it in its own place. */
  installFromDirectory(path: string): Promise<IpcResult<{ id: string }>>;
  pickDirectoryAndInstall(): Promise<IpcResult<{ id: string }>>;
}

export const usePluginsStore = create<PluginsStore>((set, get) => ({
  plugins: [],
  error: null,

  async loadPlugins() {
    const answer = await request(window.api.plugins.list());
    // `set` merges, so a failure touches only `error`, and a success also clears an older error.
    set(answer.success ? { plugins: answer.data, error: null } : { error: answer.error });
  },

  setPluginsFromEvent: (plugins) => set({ plugins, error: null }),

  async enable(id) {
    const { success } = await requestOrToast(window.api.plugins.enable(id), 'Failed to enable plugin');
    if (success) await get().loadPlugins();
  },

  async disable(id) {
    const { success } = await requestOrToast(window.api.plugins.disable(id), 'Failed to disable plugin');
    if (success) await get().loadPlugins();
  },

  async remove(id) {
    const { success } = await requestOrToast(window.api.plugins.remove(id), 'Failed to remove plugin');
    if (success) toast.success('Plugin removed');
    // Unlike enable and disable, this reloads after a failure too, so the list shows what the back
    // end holds now.
    await get().loadPlugins();
  },

  async installFromDirectory(path) {
    const answer = await request(window.api.plugins.installFromDirectory(path));
    if (answer.success) {
      toast.success(`Installed plugin "${answer.data.id}"`);
      // The reload is awaited, so the new plugin has been asked for before the caller closes its
      // form.
      await get().loadPlugins();
    }
    return answer;
  },

  async pickDirectoryAndInstall() {
    const picked = await request(window.api.plugins.pickDirectory());
    if (!picked.success) return picked;
    // No path means nothing was picked. It is turned into a failure so that callers have one
    // result type to handle.
    return picked.data ? get().installFromDirectory(picked.data) : { success: false, error: 'No directory selected' };
  },
}));
