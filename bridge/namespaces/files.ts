import { request } from '../declare';
import type { Fields } from '../records/common';

export const files = {
  process: request<[paths: string[], conversationId?: string]>('files:process', 2),
  openPicker: request<[]>('files:openPicker', 0),
  getWorkdir: request<[conversationId?: string]>('files:getWorkdir', 1),
  pickWorkdir: request<[]>('files:pickWorkdir', 0),
  setWorkdir: request<[path: string]>('files:setWorkdir', 1),
  clearWorkdir: request<[]>('files:clearWorkdir', 0),
  openInVSCode: request<[args: Fields]>('files:openInVSCode', 1),
  openInExplorer: request<[args: Fields]>('files:openInExplorer', 1),
  listDir: request<[dirPath: string, conversationId?: string]>('files:listDir', 2),
  readText: request<[filePath: string, conversationId?: string]>('files:readText', 2),
  walkProject: request<[rootPath: string, conversationId?: string]>('files:walkProject', 2),
};
