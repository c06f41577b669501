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

export interface ObservationStatus {
  targetId: string;
  /** How often the tab's top frame has navigated since observation began. */
  navigationId: number;
  consoleCount: number;
  networkCount: number;
}

/** A note on a place in a screenshot. Nothing is drawn on the image or the page. */
export interface AnnotationInput {
  label: string;
  x: number;
  y: number;
  width?: number;
  height?: number;
  color?: string;
}

export interface ScreenshotAnnotation extends AnnotationInput {
  id: string;
  color: string;
}

export interface ScreenshotEvidence {
  referenceId: string;
  targetId: string;
  url: string;
  /** The PNG file. */
  path: string;
  bytes: number;
  annotations: ScreenshotAnnotation[];
  at: number;
}

export interface BrowserDeveloperStatus {
  enabled: boolean;
  tabId: string | null;
  /** Of the document in the tab. During a load the address bar can be ahead of it. */
  url: string | null;
  origin: string | null;
  /** "deny" where there is no origin. */
  siteDecision: BrowserDeveloperSitePolicy;
  session: CdpSessionSnapshot | null;
  observation: ObservationStatus | null;
  /** Oldest first. */
  evidence: ScreenshotEvidence[];
}
