/*
 * Declares the requests that process files, read folders and text, manage the working folder and
 * open a path in other programs.
 */
import { request } from '../declare';
import type {
  DirEntry,
  FileOpenTarget,
  ProcessedFile,
  ProjectWalk,
  TextFileContent,
  WorkdirInfo,
} from '../records/files';

/**
 * Where `conversationId` is optional it still counts towards the arity, or it would be cut off
 * before sending. Picking, setting and clearing the working folder take no conversation id.
 * `pickWorkdir` may answer null, so callers must check before using the result.
 */
export const files = {
  process: request<[paths: string[], conversationId?: string], ProcessedFile[]>('files:process', 2),
  openPicker: request<[], ProcessedFile[]>('files:openPicker', 0),
  getWorkdir: request<[conversationId?: string], WorkdirInfo>('files:getWorkdir', 1),
  pickWorkdir: request<[], WorkdirInfo | null>('files:pickWorkdir', 0),
  setWorkdir: request<[path: string], WorkdirInfo>('files:setWorkdir', 1),
  clearWorkdir: request<[], WorkdirInfo>('files:clearWorkdir', 0),
  openInVSCode: request<[target: FileOpenTarget], { path: string }>('files:openInVSCode', 1),
  openInExplorer: request<[target: FileOpenTarget], { path: string }>('files:openInExplorer', 1),
  listDir: request<[dirPath: string, conversationId?: string], DirEntry[]>('files:listDir', 2),
  readText: request<[filePath: string, conversationId?: string], TextFileContent>('files:readText', 2),
  walkProject: request<[rootPath: string, conversationId?: string], ProjectWalk>('files:walkProject', 2),
};
