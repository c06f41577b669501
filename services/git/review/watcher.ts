// Tells the interface when HEAD or the index changes in the folder whose status it asked for last. Git replaces both
// files by renaming, which ends a watch on the files themselves, so the folder that holds them is watched.

import { type FSWatcher, watch } from 'node:fs';
import { join } from 'node:path';
import { review } from '#bridge';
import { perRun } from '#platform';
import { push } from '#services/base';

const BROADCAST_DEBOUNCE_MS = 200;
const GIT_FOLDER = '.git';

const state = perRun<{ active?: { cwd: string; watcher: FSWatcher }; broadcast?: NodeJS.Timeout }>(() => ({}));

export function ensureWatcher(cwd: string): void {
  if (state().active?.cwd === cwd) return;
  closeWatcher();
  try {
    const watcher = watch(join(cwd, GIT_FOLDER), { persistent: false }, (_event, name) => {
      if (name === 'HEAD' || name === 'index') broadcastSoon(cwd);
      // The folder itself was removed or moved, and the watch would not see its successor.
      else if (name === GIT_FOLDER) closeWatcher();
    });
    state().active = { cwd, watcher: watcher.on('error', closeWatcher) };
  } catch {
    // There is no repository here yet. The next status request tries again.
  }
}

export function shutdownReviewWatcher(): void {
  clearTimeout(state().broadcast);
  closeWatcher();
}

function broadcastSoon(cwd: string): void {
  clearTimeout(state().broadcast);
  state().broadcast = setTimeout(() => push(review.onChanged, { cwd }), BROADCAST_DEBOUNCE_MS);
}

function closeWatcher(): void {
  state().active?.watcher.close();
  state().active = undefined;
}
