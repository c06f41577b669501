import { relative, sep } from 'node:path';
import { DEFAULT_PROJECT_SLUG, type Off } from '#bridge';
import { perRun } from '#platform';
import { watchFolder } from '#services/base';
import { broadcastChange, broadcastIfChanged } from './broadcast';
import { ensureProjectDir, isMemoryFile, memoryBaseDir } from './folders';
import { migrateLegacyEntries } from './migration';

const WRITE_STABLE_MS = 150;
/** An import or a copied folder raises an event per file; one scan serves all that come within this time. */
const GATHER_EVENTS_MS = 50;

const store = perRun((): { initialized: boolean; stopWatching?: Off } => ({ initialized: false }));

/** The operations work without this too: it adds the migration, and following changes made from outside. */
export function initializeMemoryStore(): void {
  if (store().initialized) return;
  store().initialized = true;
  ensureProjectDir(DEFAULT_PROJECT_SLUG);
  migrateLegacyEntries();
  // Files may have come and gone while the program was off, and MEMORY.md goes into the system prompt.
  broadcastChange();
  store().stopWatching = watchMemories(memoryBaseDir());
}

export function shutdownMemoryStore(): void {
  store().stopWatching?.();
  Object.assign(store(), { initialized: false, stopWatching: undefined });
}

/** An event only prompts a scan, so it does not matter how the system spells the path it reports. */
function watchMemories(folder: string): Off {
  let timer: NodeJS.Timeout | undefined;

  function scan(): void {
    timer = undefined;
    try {
      broadcastIfChanged();
    } catch (error) {
      console.error('[memory-store] watcher error:', error);
    }
  }

  const stop = watchFolder(folder, {
    logTag: '[memory-store]',
    stableMs: WRITE_STABLE_MS,
    depth: 1,
    onReady() {
      scan();
      console.log(`[memory-store] watching ${folder}`);
    },
    onChange(_change, path) {
      const [, fileName = ''] = relative(folder, path).split(sep);
      if (isMemoryFile(fileName) && !fileName.startsWith('.')) timer ??= setTimeout(scan, GATHER_EVENTS_MS);
    },
  });
  return () => {
    stop();
    clearTimeout(timer);
  };
}
