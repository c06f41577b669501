import { event, unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const browser = {
  setOwner: unbuiltRequest<[args: Fields]>('browser:setOwner', 1),
  newTab: unbuiltRequest<[args: Fields]>('browser:newTab', 1),
  closeTab: unbuiltRequest<[args: Fields]>('browser:closeTab', 1),
  setActiveTab: unbuiltRequest<[args: Fields]>('browser:setActiveTab', 1),
  navigate: unbuiltRequest<[args: Fields]>('browser:navigate', 1),
  back: unbuiltRequest<[args: Fields]>('browser:back', 1),
  forward: unbuiltRequest<[args: Fields]>('browser:forward', 1),
  reload: unbuiltRequest<[args: Fields]>('browser:reload', 1),
  setBounds: unbuiltRequest<[args: Fields]>('browser:setBounds', 1),
  setVisible: unbuiltRequest<[args: Fields]>('browser:setVisible', 1),
  listTabs: unbuiltRequest<[args: Fields]>('browser:listTabs', 1),
  developerStatus: unbuiltRequest<[args: Fields]>('browser:developerStatus', 1),
  developerSetEnabled: unbuiltRequest<[args: Fields]>('browser:developerSetEnabled', 1),
  developerSetSitePolicy: unbuiltRequest<[args: Fields]>('browser:developerSetSitePolicy', 1),
  developerAttach: unbuiltRequest<[args: Fields]>('browser:developerAttach', 1),
  developerDetach: unbuiltRequest<[args: Fields]>('browser:developerDetach', 1),
  developerCapture: unbuiltRequest<[args: Fields]>('browser:developerCapture', 1),
  developerClear: unbuiltRequest<[args: Fields]>('browser:developerClear', 1),
  onTabUpdated: event<Fields>('browser:tabUpdated'),
  onTabClosed: event<Fields>('browser:tabClosed'),
  onActiveTab: event<Fields>('browser:activeTab'),
};
