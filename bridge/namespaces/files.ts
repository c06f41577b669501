import { unbuiltRequest } from '../declare';
import type { Fields } from '../records/common';

export const files = {
  process: unbuiltRequest<[paths: string[], conversationId?: string]>('files:process', 2),
  openPicker: unbuiltRequest<[]>('files:openPicker', 0),
  getWorkdir: unbuiltRequest<[conversationId?: string]>('files:getWorkdir', 1),
  pickWorkdir: unbuiltRequest<[]>('files:pickWorkdir', 0),
  setWorkdir: unbuiltRequest<[path: string]>('files:setWorkdir', 1),
  clearWorkdir: unbuiltRequest<[]>('files:clearWorkdir', 0),
  openInVSCode: unbuiltRequest<[args: Fields]>('files:openInVSCode', 1),
  openInExplorer: unbuiltRequest<[args: Fields]>('files:openInExplorer', 1),
  listDir: unbuiltRequest<[dirPath: string, conversationId?: string]>('files:listDir', 2),
  readText: unbuiltRequest<[filePath: string, conversationId?: string]>('files:readText', 2),
  walkProject: unbuiltRequest<[rootPath: string, conversationId?: string]>('files:walkProject', 2),
};
