/*
 * Connects the snip requests of the bridge to the filter loader, the tracking tables and the
 * settings. Payloads are treated as unchecked input: numbers are clamped and switches compared
 * strictly before they go further. Registration only binds the functions; settings and clock are
 * read anew at each request.
 */
import { type SnipDiscovery, snip } from '#bridge';
import { desktop } from '#platform';
import { clampInteger, handle } from '#services/base';
import { patchSettings, readSetting } from '#services/settings';
import { categoryFor } from './categories';
import { getUserFilterDir, listAllFilters, reloadAllFilters } from './loader';
import { clearAll, getRecent, getStats, getUnfilteredCommands, ONE_DAY_MS } from './tracking';

export function registerSnipHandlers(): void {
  handle(snip.stats, () => getStats(readSetting('snipEnabled'), Date.now()));
  handle(snip.recent, (payload?) => getRecent(clampInteger(payload?.limit, 20, 1, 500)));
  handle(snip.listFilters, listAllFilters);
  handle(snip.setEnabled, (payload?) => ({ enabled: storeSwitch('snipEnabled', payload?.enabled) }));
  handle(snip.setVerbose, (payload?) => ({ verbose: storeSwitch('snipVerbose', payload?.verbose) }));
  handle(snip.reloadFilters, reloadAllFilters);
  handle(snip.discover, (payload?) => discover(payload?.sinceDays, payload?.limit));
  handle(snip.clearHistory, clearHistory);
  handle(snip.openFilterDir, openFilterDir);
}

/**
 * Returns what was stored, not what was sent. A missing payload or the string 'true' therefore
 * stores and returns false.
 */
function storeSwitch(key: 'snipEnabled' | 'snipVerbose', value: unknown): boolean {
  const isOn = value === true;
  patchSettings({ [key]: isOn });
  return isOn;
}

function discover(sinceDays: unknown, limit: unknown): SnipDiscovery {
  // Without a payload the window is 7 days and the limit 20; a request for 1000 days gets 365.
  const sinceMs = Date.now() - clampInteger(sinceDays, 7, 1, 365) * ONE_DAY_MS;
  const suggestions = getUnfilteredCommands(sinceMs, clampInteger(limit, 20, 1, 100)).map((command) => ({
    ...command,
    suggestedCategory: categoryFor(command.commandPattern),
  }));
  return { suggestions, sinceMs, scannedCommandHeads: suggestions.length };
}

function clearHistory(): void {
  // clearAll reports a failure by returning false, so it takes a throw here to make the request
  // itself fail.
  if (!clearAll()) throw new Error('snip:clearHistory failed');
}

/** Without a file manager the answer still tells where the folder is. */
async function openFilterDir(): Promise<string> {
  // On first use this also creates the folder, so it comes before the attempt to open it.
  const folder = getUserFilterDir();
  await desktop()
    .opener.path(folder)
    .catch(() => {});
  return folder;
}
