/*
 * Opens an address in a task's active tab or in a new one, and answers text for success and
 * failure alike. The caller's signal and a timer are joined into one signal that bounds the load.
 * Once it has aborted, loadInto swallows the rejection, and executeBrowserOpen judges by the tab's
 * document whether a page arrived.
 */
import type { TabOwner } from '#bridge';
import { trimmedText, untilAborted } from '#services/base';
import { coerceUrl } from '../tabs/coerce-url';
import { type BrowserTab, getActiveTab, getTab, newTab } from '../tabs/tabs';
import { failure } from './answers';

/** Bounds the whole call: a server may stay silent, and a body may never end. */
const NAV_TIMEOUT_MS = 15_000;

interface OpenArgs {
  url?: string;
  new_tab?: boolean;
}

export async function executeBrowserOpen(args: OpenArgs, owner?: TabOwner, signal?: AbortSignal): Promise<string> {
  if (!trimmedText(args.url)) return 'Error: url is required.';
  const address = coerceUrl(trimmedText(args.url));
  const reused = args.new_tab === true ? null : getActiveTab(owner);
  // Kept from before the load, to be compared by identity afterwards.
  const before = reused?.document;

  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new Error('timed out')), NAV_TIMEOUT_MS);
  const impatience = signal ? AbortSignal.any([signal, limit.signal]) : limit.signal;
  try {
    const tab = reused ? await loadInto(reused, address, impatience) : await newTab(address, owner, impatience);
    // The tab can be closed during the wait, so it is looked up again before it is described.
    if (!getTab(tab.id)) return failure(`failed to load ${address}`, 'the tab was closed');
    // A slow page whose new document is already there counts as opened, even if the time ran out.
    // Only when the document is still the earlier one is the load stopped and reported.
    if (impatience.aborted && tab.document === before) {
      tab.view.stop();
      return failure(`failed to load ${address}`, impatience.reason);
    }
    return `Opened ${tab.url} (tab ${tab.id}, title "${tab.title}")`;
  } catch (error) {
    return failure(reused ? `failed to load ${address}` : 'failed to open new tab', error);
  } finally {
    clearTimeout(timer);
  }
}

async function loadInto(tab: BrowserTab, address: string, impatience: AbortSignal): Promise<BrowserTab> {
  try {
    await untilAborted(tab.view.load(address), impatience);
  } catch (error) {
    // A rejection without an abort is a real load error and goes to the caller's catch.
    if (!impatience.aborted) throw error;
  }
  return tab;
}
