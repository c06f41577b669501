/*
 * Declares how the interface steers the built-in browser: its tabs, its place and visibility, and
 * its developer tools. Requests go out with one object each, and three events report changes to
 * tabs. Tabs belong to an owner, so the events name the owner beside the tab id or carry a summary
 * of the tab.
 */
import { event, request } from '../declare';
import type {
  AnnotationInput,
  BrowserDeveloperSitePolicy,
  BrowserDeveloperStatus,
  BrowserTabList,
  BrowserTabSummary,
  ScreenshotEvidence,
  TabOwner,
} from '../records/browser';
import type { Bounds } from '../records/common';

/** Without an id, the active tab of the visible owner. */
type DeveloperTab = { id?: string };

/**
 * The `browser` group's `offAll` goes through this object and clears only channels that start with
 * "browser:", so an event under another prefix would keep its listeners. `listTabs` and the
 * developer requests need their object even when it is empty, since only its fields are optional.
 * `developerSetEnabled` takes no tab id, unlike the other developer requests. The active id in
 * `onTabClosed` and `onActiveTab` may be null.
 */
export const browser = {
  setOwner: request<[args: { ownerId: TabOwner }], true>('browser:setOwner', 1),
  newTab: request<[args: { url?: string; ownerId?: TabOwner }], { id: string }>('browser:newTab', 1),
  closeTab: request<[args: { id: string }], true>('browser:closeTab', 1),
  setActiveTab: request<[args: { id: string }], true>('browser:setActiveTab', 1),
  navigate: request<[args: { id: string; url: string }], true>('browser:navigate', 1),
  back: request<[args: { id: string }], true>('browser:back', 1),
  forward: request<[args: { id: string }], true>('browser:forward', 1),
  reload: request<[args: { id: string }], true>('browser:reload', 1),
  setBounds: request<[args: Bounds], true>('browser:setBounds', 1),
  setVisible: request<[args: { visible: boolean; ownerId?: TabOwner }], true>('browser:setVisible', 1),
  listTabs: request<[args: { ownerId?: TabOwner }], BrowserTabList>('browser:listTabs', 1),
  developerStatus: request<[args: DeveloperTab], BrowserDeveloperStatus>('browser:developerStatus', 1),
  developerSetEnabled: request<[args: { enabled: boolean }], BrowserDeveloperStatus>('browser:developerSetEnabled', 1),
  /** `origin` is the site that the user was shown. The request fails when the tab has left it. */
  developerSetSitePolicy: request<
    [args: DeveloperTab & { decision: BrowserDeveloperSitePolicy; origin: string }],
    BrowserDeveloperStatus
  >('browser:developerSetSitePolicy', 1),
  developerAttach: request<[args: DeveloperTab], BrowserDeveloperStatus>('browser:developerAttach', 1),
  developerDetach: request<[args: DeveloperTab], BrowserDeveloperStatus>('browser:developerDetach', 1),
  developerCapture: request<
    [args: DeveloperTab & { annotations?: AnnotationInput[] }],
    { status: BrowserDeveloperStatus; evidence: ScreenshotEvidence }
  >('browser:developerCapture', 1),
  developerClear: request<[args: DeveloperTab], BrowserDeveloperStatus>('browser:developerClear', 1),
  onTabUpdated: event<BrowserTabSummary>('browser:tabUpdated'),
  onTabClosed: event<{ id: string; ownerId: TabOwner; activeTabId: string | null }>('browser:tabClosed'),
  onActiveTab: event<{ id: string | null; ownerId: TabOwner }>('browser:activeTab'),
};
