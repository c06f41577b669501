import type { ComposerAttachment } from './conversations';

/** The folder that a task works in. */
export interface WorkdirInfo {
  path: string;
  /** The last part of the path. */
  name: string;
}

/** A file from disk, read for the composer. */
export type ProcessedFile = Pick<
  ComposerAttachment,
  'name' | 'kind' | 'mimeType' | 'size' | 'content' | 'previewText' | 'error' | 'sourcePath'
>;

/** Without `targetPath`, the task's folder itself. */
export interface FileOpenTarget {
  conversationId?: string;
  targetPath?: string;
}

export interface DirEntry {
  name: string;
  type: 'dir' | 'file';
  /** Absolute, with links resolved. */
  path: string;
  /** In bytes, for a file whose size could be read. */
  size?: number;
}

export interface ProjectWalk {
  /** Relative to the walked folder, with the system's separator, in no order. */
  files: string[];
  /** The list is as long as it may get. */
  truncated: boolean;
}

export interface TextFileContent {
  content: string;
  /** In bytes. */
  size: number;
}
