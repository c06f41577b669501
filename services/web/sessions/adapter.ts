// How the developer tools reach a tab. Every check goes by the document in the page (`view.url()`): the tab's `url`
// is the address bar's, and may name an allowed site while a denied page still stands.

import type { CdpSessionSnapshot, TabOwner } from '#bridge';
import { type BrowserTab, getActiveTab, getTab } from '../tabs/tabs';
import { browserCdpSessions } from './sessions';
import { assertBrowserDeveloperUrlAllowed } from './site-policy';

/** A tool names its task as the owner, and reaches no other's tab. Without an owner, an id reaches every tab. */
export function developerTab(tabId?: string, owner?: TabOwner): BrowserTab {
  const tab = tabId ? getTab(tabId, owner) : getActiveTab(owner);
  if (!tab) throw new Error(tabId ? `Unknown browser tab ${tabId}` : 'No active browser tab');
  return tab;
}

function attachBrowserDeveloperSession(tabId?: string, signal?: AbortSignal, owner?: TabOwner): CdpSessionSnapshot {
  const { id, view } = developerTab(tabId, owner);
  assertBrowserDeveloperUrlAllowed(view.url());
  return browserCdpSessions.attach({ id, debugger: view.debugger }, { signal });
}

export const browserDeveloperCdpAdapter = {
  attach: attachBrowserDeveloperSession,
  subscribe: browserCdpSessions.subscribe,
  sendCommand: browserCdpSessions.sendCommand,
  onSessionEnd: browserCdpSessions.onSessionEnd,
  /** The address of the document that is in the tab now. */
  documentUrl: (targetId: string): string => developerTab(targetId).view.url(),
};
