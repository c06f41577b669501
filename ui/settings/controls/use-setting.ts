import { DEFAULT_APP_SETTINGS, type KnownSettings } from '#bridge';
import { useSettingsStore } from '#ui/state';

export const { updateSettings } = useSettingsStore.getState();

/** The value of one key, and the function that stores another. A key that the file holds as null has its default. */
export function useSetting<Key extends keyof KnownSettings>(key: Key) {
  const stored = useSettingsStore(({ settings }: { settings: KnownSettings }) => settings[key]);
  const store = (value: KnownSettings[Key]) => void updateSettings({ [key]: value });
  return [stored ?? DEFAULT_APP_SETTINGS[key], store] as const;
}
