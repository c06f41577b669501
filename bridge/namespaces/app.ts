/*
 * Declares requests for the program's folders and for opening a path, and two events that carry
 * notices to the interface.
 */
import { event, request } from '../declare';
import type { AppNotice } from '../records/common';

export const app = {
  getWorkingFolder: request<[], { name: string; fullPath: string }>('app:getWorkingFolder', 0),
  getDataDir: request<[], { userData: string; dbPath: string }>('app:getDataDir', 0),
  openPath: request<[p: string], null>('app:openPath', 1),
  onError: event<AppNotice>('app:error'),
  onWarning: event<AppNotice>('app:warning'),
};
