// The interface's copy of the settings. What shows is the record that the back end is known to hold, with the changes
// that still wait for their answer laid over it. So a change shows at once, and a refused one simply drops out.

import { create } from 'zustand';
import { type AppSettings, DEFAULT_APP_SETTINGS } from '#bridge';
import { applyThemePreset, getPreset } from '#ui/kit';
import { request } from './request';
import { toast } from './toasts';

type Patch = Partial<AppSettings>;

/**
 * A patch replaces each of its members whole. To change a part of a map or list, give a function: it is asked again
 * with the stored settings when its turn comes, so it neither loses an earlier change nor brings back a refused one.
 */
type SettingsChange = Patch | ((settings: AppSettings) => Patch);

/** No action rejects: a failure becomes a toast. */
interface SettingsStore {
  settings: AppSettings;
  loaded: boolean;
  loadSettings(): Promise<void>;
  /** Settles when this write and all before it are answered. */
  updateSettings(change: SettingsChange): Promise<void>;
  toggleThemeMode(): Promise<void>;
}

export const useSettingsStore = create<SettingsStore>((set, get) => {
  let confirmed: AppSettings = { ...DEFAULT_APP_SETTINGS };
  let pending: SettingsChange[] = [];
  /** The changes behind a write that is under way. They go out together. */
  let unsent: SettingsChange[] | undefined;
  let writes = Promise.resolve();
  let revision = 0;

  function show(settings: AppSettings): void {
    const before = get().settings;
    set({ settings });
    if (settings.themePreset !== before.themePreset || settings.themeMode !== before.themeMode) applyTheme(settings);
  }

  async function write(changes: SettingsChange[]): Promise<void> {
    if (changes === unsent) unsent = undefined;
    const patch: Patch = {};
    for (const change of changes) Object.assign(patch, patchOf(change, changed(confirmed, patch)));
    const answer = await request(window.api.settings.set(patch));
    if (answer.success) confirmed = changed(confirmed, patch);
    else toast.error('Could not save settings. Unsaved changes were reverted.');
    pending = pending.slice(changes.length);
    show(pending.reduce<AppSettings>(changed, confirmed));
  }

  return {
    settings: confirmed,
    loaded: false,

    async loadSettings() {
      while (pending.length > 0) await writes;
      const askedAt = revision;
      const answer = await request(window.api.settings.get());
      if (!answer.success) return toast.error('Could not load settings. Try reopening Settings.');
      if (revision !== askedAt) return;
      confirmed = { ...DEFAULT_APP_SETTINGS, ...answer.data };
      set({ settings: confirmed, loaded: true });
      applyTheme(confirmed);
    },

    updateSettings(given) {
      const change = typeof given === 'function' ? given : { ...given };
      if (pending.length === 0) confirmed = get().settings;
      show(changed(get().settings, change));
      revision++;
      pending = [...pending, change];
      if (unsent) {
        unsent.push(change);
      } else {
        const changes = [change];
        if (pending.length > 1) unsent = changes;
        writes = writes.then(() => write(changes));
      }
      return writes;
    },

    toggleThemeMode: () => get().updateSettings({ themeMode: get().settings.themeMode === 'dark' ? 'light' : 'dark' }),
  };
});

function patchOf(change: SettingsChange, settings: AppSettings): Patch {
  return typeof change === 'function' ? change(settings) : change;
}

function changed(settings: AppSettings, change: SettingsChange): AppSettings {
  return { ...settings, ...patchOf(change, settings) };
}

function applyTheme({ themePreset, themeMode }: AppSettings): void {
  applyThemePreset(getPreset(themePreset), themeMode);
}
