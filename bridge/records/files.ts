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
