// plugins.json: which plugins the user switched on or off. A shipped plugin that was removed stands there as off.

import { readFileSync } from 'node:fs';
import type { LoadedPlugin } from '#bridge';
import { errorCode, ifReadable, isRecord, parseJson, userDataPath, writeJsonAtomic } from '#services/base';
import { LOG_TAG } from './plugin-folder';

const statePath = () => userDataPath('plugins.json');

/** While the file is damaged or unreadable, the plugins that are `loaded` keep their states. */
export function readEnabledState(loaded: LoadedPlugin[]): Map<string, boolean> {
  return ifReadable(readStateFile) ?? statesOf(loaded);
}

/** Undefined drops the entry. Throws when the choice was not stored. */
export function storeEnabled(id: string, enabled: boolean | undefined, loaded: LoadedPlugin[]): void {
  try {
    const state = readStateFile() ?? statesOf(loaded);
    if (enabled === undefined) state.delete(id);
    else state.set(id, enabled);
    writeJsonAtomic(statePath(), Object.fromEntries(state));
  } catch (error) {
    console.error(`${LOG_TAG} failed to persist plugin enabled state:`, error);
    throw error;
  }
}

/** Undefined for a damaged file. Throws for one that cannot be read. */
function readStateFile(): Map<string, boolean> | undefined {
  try {
    const stored = parseJson(readFileSync(statePath(), 'utf8').trim());
    if (!isRecord(stored)) return undefined;
    return new Map(Object.entries(stored).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean'));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return new Map();
    throw error;
  }
}

function statesOf(plugins: LoadedPlugin[]): Map<string, boolean> {
  return new Map(plugins.map(({ manifest, enabled }) => [manifest.id, enabled]));
}
