import { event, request } from '../declare';
import type { AppNotice } from '../records/common';

export const app = {
  getWorkingFolder: request<[]>('app:getWorkingFolder', 0),
  getDataDir: request<[]>('app:getDataDir', 0),
  openPath: request<[p: string]>('app:openPath', 1),
  onError: event<AppNotice>('app:error'),
  onWarning: event<AppNotice>('app:warning'),
};
