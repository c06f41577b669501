import { event, request } from '../declare';
import type { Fields } from '../records/common';

export const browser = {
  setOwner: request<[args: Fields]>('browser:setOwner', 1),
  newTab: request<[args: Fields]>('browser:newTab', 1),
  closeTab: request<[args: Fields]>('browser:closeTab', 1),
  setActiveTab: request<[args: Fields]>('browser:setActiveTab', 1),
  navigate: request<[args: Fields]>('browser:navigate', 1),
  back: request<[args: Fields]>('browser:back', 1),
  forward: request<[args: Fields]>('browser:forward', 1),
  reload: request<[args: Fields]>('browser:reload', 1),
  setBounds: request<[args: Fields]>('browser:setBounds', 1),
  setVisible: request<[args: Fields]>('browser:setVisible', 1),
  listTabs: request<[args: Fields]>('browser:listTabs', 1),
  developerStatus: request<[args: Fields]>('browser:developerStatus', 1),
  developerSetEnabled: request<[args: Fields]>('browser:developerSetEnabled', 1),
  developerSetSitePolicy: request<[args: Fields]>('browser:developerSetSitePolicy', 1),
  developerAttach: request<[args: Fields]>('browser:developerAttach', 1),
  developerDetach: request<[args: Fields]>('browser:developerDetach', 1),
  developerCapture: request<[args: Fields]>('browser:developerCapture', 1),
  developerClear: request<[args: Fields]>('browser:developerClear', 1),
  onTabUpdated: event<Fields>('browser:tabUpdated'),
  onTabClosed: event<Fields>('browser:tabClosed'),
  onActiveTab: event<Fields>('browser:activeTab'),
};
