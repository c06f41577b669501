import { watch } from 'chokidar';
import type { Off } from '#bridge';

const WRITE_POLL_MS = 50;

export type FolderChange = 'add' | 'change' | 'unlink' | 'addDir' | 'unlinkDir';

interface FolderWatch {
  /** Begins the log line of an error, such as "[snip-loader]". */
  logTag: string;
  /** A written file is reported once it has stopped changing for this long, so that nobody reads half of it. */
  stableMs: number;
  /** How many levels of subfolders are watched. All, when absent. */
  depth?: number;
  /** Changes are seen from this moment on, a few milliseconds after the call. */
  onReady?(): void;
  onChange(change: FolderChange, path: string): void;
}

/** Reports what changes below `folder`, not what is there already. Returns the function that stops it. */
export function watchFolder(folder: string, { logTag, stableMs, depth, onReady, onChange }: FolderWatch): Off {
  const logError = (error: unknown) => console.error(`${logTag} watcher error:`, error);
  const watcher = watch(folder, {
    depth,
    ignoreInitial: true,
    awaitWriteFinish: { stabilityThreshold: stableMs, pollInterval: WRITE_POLL_MS },
  });
  watcher.on('error', logError);
  watcher.on('ready', () => onReady?.());
  watcher.on('all', (change, path) => {
    try {
      onChange(change as FolderChange, path);
    } catch (error) {
      logError(error);
    }
  });
  return () => void watcher.close().catch(() => {});
}
