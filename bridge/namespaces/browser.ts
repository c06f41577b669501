import { event, request, unbuiltRequest } from '../declare';
import type { BrowserTabList, BrowserTabSummary, TabOwner } from '../records/browser';
import type { Bounds, Fields } from '../records/common';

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
  developerStatus: unbuiltRequest<[args: Fields]>('browser:developerStatus', 1),
  developerSetEnabled: unbuiltRequest<[args: Fields]>('browser:developerSetEnabled', 1),
  developerSetSitePolicy: unbuiltRequest<[args: Fields]>('browser:developerSetSitePolicy', 1),
  developerAttach: unbuiltRequest<[args: Fields]>('browser:developerAttach', 1),
  developerDetach: unbuiltRequest<[args: Fields]>('browser:developerDetach', 1),
  developerCapture: unbuiltRequest<[args: Fields]>('browser:developerCapture', 1),
  developerClear: unbuiltRequest<[args: Fields]>('browser:developerClear', 1),
  onTabUpdated: event<BrowserTabSummary>('browser:tabUpdated'),
  onTabClosed: event<{ id: string; ownerId: TabOwner; activeTabId: string | null }>('browser:tabClosed'),
  onActiveTab: event<{ id: string | null; ownerId: TabOwner }>('browser:activeTab'),
};
