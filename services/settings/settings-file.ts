import { statSync } from 'node:fs';
import type { AppSettings, Fields } from '#bridge';
import { perRun } from '#platform';
import { readJsonGuarded, userDataPath, writeJsonAtomic } from '#services/base';

/** The settings as they were last read, and the version of the file that they were read from. */
const cache = perRun(() => ({ version: '', settings: {} as Fields }));

export function settingsPath(): string {
  return userDataPath('settings.json');
}

/**
 * The settings as stored: without defaults, and unchecked, since people edit the file by hand. Never fails,
 * and costs one `stat` while the file is unchanged. Nested values are shared with the cache: do not change them.
 */
export function readSettings(): Fields {
  try {
    return storedSettings();
  } catch {
    return {};
  }
}

/** Replaces the whole file with what `change` makes of it. Throws, and writes nothing, when it cannot be read. */
export function updateSettings(change: (stored: Fields) => Fields): void {
  writeJsonAtomic(settingsPath(), change(storedSettings()));
  cache().version = '';
}

/** Each member replaces the stored one whole: maps and lists are not merged. */
export function patchSettings(patch: Partial<AppSettings>): void {
  updateSettings((stored) => ({ ...stored, ...patch }));
}

/** Like `readSettings`, but throws when the file cannot be read. */
export function storedSettings(): Fields {
  const path = settingsPath();
  const stats = statSync(path, { throwIfNoEntry: false });
  if (!stats) return {};
  // The time alone misses two changes within one tick of the file system's clock.
  const version = `${stats.mtimeMs} ${stats.size} ${stats.ino}`;
  if (cache().version !== version) Object.assign(cache(), { version, settings: readJsonGuarded(path).value ?? {} });
  return { ...cache().settings };
}
