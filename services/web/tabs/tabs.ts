// The tabs of the in-app browser. Each belongs to an owner, and each owner has its own active tab. The panel shows one
// owner at a time; the tabs of the others live on out of sight, so that their tasks can go on working.
// Where an owner can be left out, that means the visible one.

import { type Bounds, type BrowserTabSummary, browser, type TabOwner } from '#bridge';
import { type BrowserView, desktop, getMainWindow, perRun } from '#platform';
import { errorMessage, push, untilAborted } from '#services/base';
import { browserCdpSessions } from '../sessions/sessions';
import { coerceUrl, START_PAGE } from './coerce-url';

/** How the title of a tab begins whose page could not be loaded. */
export const FAILED_TO_LOAD = 'Failed to load';

export interface BrowserTab {
  id: string;
  ownerId: TabOwner;
  view: BrowserView;
  title: string;
  /** What the address bar shows. During a load it can be ahead of the page. */
  url: string;
  loading: boolean;
  /** What is in the page: another object for every new document, and none before the first. */
  document?: { url: string; title: string };
}

const registry = perRun(() => ({
  tabs: new Map<string, BrowserTab>(),
  activeByOwner: new Map<TabOwner, string | undefined>(),
  visibleOwner: null as TabOwner,
  panelVisible: false,
  lastBounds: undefined as Bounds | undefined,
  nextId: 1,
}));

const visibleOwner = () => registry().visibleOwner;

/** Without an owner, it finds the tabs of all. */
export function getTab(id: string, owner?: TabOwner): BrowserTab | null {
  const tab = registry().tabs.get(id);
  return tab && (owner === undefined || tab.ownerId === owner) ? tab : null;
}

export function getActiveTabId(owner = visibleOwner()): string | null {
  return registry().activeByOwner.get(owner) ?? null;
}

export function getActiveTab(owner = visibleOwner()): BrowserTab | null {
  return getTab(getActiveTabId(owner) ?? '');
}

export function listTabs(owner = visibleOwner()): BrowserTabSummary[] {
  return tabsOf(owner).map(summarizeTab);
}

export function summarizeTab({ id, ownerId, title, url, loading, view }: BrowserTab): BrowserTabSummary {
  return { id, ownerId, title, url, loading, canGoBack: view.canGoBack(), canGoForward: view.canGoForward() };
}

/** The tab becomes its owner's active one when its first load has ended, well or not, or when `impatience` fires. */
export async function newTab(address?: string, owner = visibleOwner(), impatience?: AbortSignal): Promise<BrowserTab> {
  if (!getMainWindow()) throw new Error('no main window');
  const url = address === undefined ? START_PAGE : coerceUrl(address);
  const view = desktop().views.browser();
  const tab: BrowserTab = { id: `tab-${registry().nextId++}`, ownerId: owner, view, title: url, url, loading: true };
  registry().tabs.set(tab.id, tab);
  followPage(tab);
  let refusal = '';
  view.on('closed', (reason) => {
    refusal = reason;
  });

  const loaded = load(tab, url);
  await (impatience ? untilAborted(loaded, impatience).catch(() => {}) : loaded);
  if (refusal) throw new Error(refusal);
  setActiveTab(tab.id);
  update(tab, {});
  return tab;
}

export function navigate(id: string, address: string): void {
  const tab = getTab(id);
  if (!tab) return;
  update(tab, { url: coerceUrl(address), loading: true });
  void load(tab, tab.url);
}

export const goBack = (id: string): void => getTab(id)?.view.goBack();
export const goForward = (id: string): void => getTab(id)?.view.goForward();
export const reload = (id: string): void => getTab(id)?.view.reload();

export function setActiveTab(id: string): void {
  const tab = getTab(id);
  if (!tab) return;
  registry().activeByOwner.set(tab.ownerId, id);
  if (tab.ownerId !== visibleOwner()) return;
  showActiveTab();
  push(browser.onActiveTab, { id, ownerId: tab.ownerId });
}

export function closeTab(id: string): void {
  const tab = getTab(id);
  if (!tab) return;
  const { ownerId } = tab;
  discard(tab);
  if (getActiveTabId(ownerId) === id) {
    registry().activeByOwner.set(ownerId, tabsOf(ownerId).at(-1)?.id);
    if (ownerId === visibleOwner()) showActiveTab();
  }
  push(browser.onTabClosed, { id, ownerId, activeTabId: getActiveTabId() });
}

export function closeTabsOf(owner: TabOwner): void {
  for (const { id } of tabsOf(owner)) closeTab(id);
  registry().activeByOwner.delete(owner);
}

/** Nothing is on screen afterwards, until the panel asks for it with `setVisible`. */
export function setOwner(owner: TabOwner): void {
  Object.assign(registry(), { visibleOwner: owner, panelVisible: false });
  showActiveTab();
  push(browser.onActiveTab, { id: getActiveTabId(), ownerId: owner });
}

export function setVisible(visible: boolean, owner = visibleOwner()): void {
  if (owner !== visibleOwner()) return;
  registry().panelVisible = visible;
  showActiveTab();
}

export function setBounds({ x, y, width, height }: Bounds): void {
  if (![x, y, width, height].every(Number.isFinite)) throw new Error('x, y, width and height must be numbers');
  const length = (pixels: number) => Math.round(Math.max(1, pixels));
  const bounds = { x: Math.round(x), y: Math.round(y), width: length(width), height: length(height) };
  registry().lastBounds = bounds;
  getActiveTab()?.view.setBounds(bounds);
}

export function destroyAll(): void {
  for (const tab of registry().tabs.values()) discard(tab);
  Object.assign(registry(), { activeByOwner: new Map(), lastBounds: undefined, panelVisible: false });
}

function tabsOf(owner: TabOwner): BrowserTab[] {
  return [...registry().tabs.values()].filter(({ ownerId }) => ownerId === owner);
}

function showActiveTab(): void {
  const { tabs, lastBounds, panelVisible } = registry();
  const shown = panelVisible ? getActiveTab() : null;
  for (const tab of tabs.values()) if (tab !== shown) tab.view.setVisible(false);
  if (lastBounds) shown?.view.setBounds(lastBounds);
  shown?.view.setVisible(true);
}

function discard({ id, view }: BrowserTab): void {
  browserCdpSessions.detach(id);
  registry().tabs.delete(id);
  view.close();
}

/** A load that brought no new document leaves the tab as it was: a download, status 204, or a load that was stopped. */
async function load(tab: BrowserTab, url: string): Promise<void> {
  try {
    await tab.view.load(url);
  } catch (error) {
    update(tab, { loading: false, ...(tab.document ?? { title: failureTitle(errorMessage(error)) }) });
  }
}

function followPage(tab: BrowserTab): void {
  const { view } = tab;
  function describeDocument(change: { url: string } | { title: string }): void {
    if (tab.document) Object.assign(tab.document, change);
    update(tab, change);
  }
  view.on('loading', () => update(tab, { loading: true }));
  view.on('stopped', () => update(tab, { loading: false, ...tab.document }));
  view.on('navigated', (url) => update(tab, { url, title: url, document: { url, title: url } }));
  view.on('navigated-in-page', (url) => describeDocument({ url }));
  view.on('title', (title) => describeDocument({ title: title || (tab.document ?? tab).url }));
  view.on('failed', (reason) => describeDocument({ title: failureTitle(reason) }));
  view.on('open-request', (url) => void newTab(url, tab.ownerId).catch(() => {}));
  view.on('closed', () => closeTab(tab.id));
}

function failureTitle(reason: string): string {
  return `${FAILED_TO_LOAD} — ${reason || 'unknown'}`;
}

function update(tab: BrowserTab, change: Partial<BrowserTab>): void {
  Object.assign(tab, change);
  if (getTab(tab.id)) push(browser.onTabUpdated, summarizeTab(tab));
}
