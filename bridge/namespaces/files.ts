import { unbuiltRequest } from '../declare';
import type { FileOpenTarget, ProcessedFile, WorkdirInfo } from '../records/files';

export const files = {
  process: unbuiltRequest<[paths: string[], conversationId?: string], ProcessedFile[]>('files:process', 2),
  openPicker: unbuiltRequest<[], ProcessedFile[]>('files:openPicker', 0),
  getWorkdir: unbuiltRequest<[conversationId?: string]>('files:getWorkdir', 1),
  pickWorkdir: unbuiltRequest<[], WorkdirInfo | null>('files:pickWorkdir', 0),
  setWorkdir: unbuiltRequest<[path: string], WorkdirInfo>('files:setWorkdir', 1),
  clearWorkdir: unbuiltRequest<[]>('files:clearWorkdir', 0),
  openInVSCode: unbuiltRequest<[target: FileOpenTarget], { path: string }>('files:openInVSCode', 1),
  openInExplorer: unbuiltRequest<[target: FileOpenTarget]>('files:openInExplorer', 1),
  listDir: unbuiltRequest<[dirPath: string, conversationId?: string]>('files:listDir', 2),
  readText: unbuiltRequest<[filePath: string, conversationId?: string]>('files:readText', 2),
  walkProject: unbuiltRequest<[rootPath: string, conversationId?: string]>('files:walkProject', 2),
};
