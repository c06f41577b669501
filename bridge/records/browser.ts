/** The task for which a browser tab was opened, or null for a tab of no task. */
export type TabOwner = string | null;

export interface BrowserTabSummary {
  id: string;
  ownerId: TabOwner;
  title: string;
  url: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}

export interface BrowserTabList {
  /** In the order in which they were opened. */
  tabs: BrowserTabSummary[];
  activeTabId: string | null;
}

export interface CdpSessionSnapshot {
  /** The tab's id. */
  targetId: string;
  /** "1.3" or "latest". */
  protocolVersion: string;
  attached: boolean;
  /** True only in the answer of an attach that found the session there already. */
  reattached: boolean;
}

/** "ask" only means that nothing is decided: nobody is asked, and the site is refused. */
export type BrowserDeveloperSitePolicy = 'ask' | 'allow' | 'deny';

export interface SitePolicyResolution {
  origin: string;
  decision: BrowserDeveloperSitePolicy;
  allowed: boolean;
}
