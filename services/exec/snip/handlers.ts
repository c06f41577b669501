import { type SnipDiscovery, snip } from '#bridge';
import { desktop } from '#platform';
import { handle } from '#services/base';
import { patchSettings, readSetting } from '#services/settings';
import { categoryFor } from './categories';
import { getUserFilterDir, listAllFilters, reloadAllFilters } from './loader';
import { clearAll, getRecent, getStats, getUnfilteredCommands, ONE_DAY_MS } from './tracking';

const RECENT_EVENTS = { usual: 20, most: 500 };
const DISCOVERY_DAYS = { usual: 7, most: 365 };
const SUGGESTIONS = { usual: 20, most: 100 };

export function registerSnipHandlers(): void {
  handle(snip.stats, () => getStats(readSetting('snipEnabled'), Date.now()));
  handle(snip.recent, (payload?) => getRecent(countWithin(RECENT_EVENTS, payload?.limit)));
  handle(snip.listFilters, listAllFilters);
  handle(snip.setEnabled, (payload?) => ({ enabled: storeSwitch('snipEnabled', payload?.enabled) }));
  handle(snip.setVerbose, (payload?) => ({ verbose: storeSwitch('snipVerbose', payload?.verbose) }));
  handle(snip.reloadFilters, reloadAllFilters);
  handle(snip.discover, (payload?) => discover(payload?.sinceDays, payload?.limit));
  handle(snip.clearHistory, clearHistory);
  handle(snip.openFilterDir, openFilterDir);
}

function storeSwitch(key: 'snipEnabled' | 'snipVerbose', value: unknown): boolean {
  const isOn = value === true;
  patchSettings({ [key]: isOn });
  return isOn;
}

function discover(sinceDays: unknown, limit: unknown): SnipDiscovery {
  const sinceMs = Date.now() - countWithin(DISCOVERY_DAYS, sinceDays) * ONE_DAY_MS;
  const suggestions = getUnfilteredCommands(sinceMs, countWithin(SUGGESTIONS, limit)).map((command) => ({
    ...command,
    suggestedCategory: categoryFor(command.commandPattern),
  }));
  return { suggestions, sinceMs, scannedCommandHeads: suggestions.length };
}

function clearHistory(): void {
  if (!clearAll()) throw new Error('snip:clearHistory failed');
}

/** Without a file manager the answer still tells where the folder is. */
async function openFilterDir(): Promise<string> {
  const folder = getUserFilterDir();
  await desktop()
    .opener.path(folder)
    .catch(() => {});
  return folder;
}

function countWithin({ usual, most }: { usual: number; most: number }, asked: unknown): number {
  return typeof asked === 'number' ? Math.min(most, Math.max(1, Math.floor(asked))) : usual;
}
