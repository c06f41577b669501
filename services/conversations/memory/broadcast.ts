import { isDeepStrictEqual } from 'node:util';
import { type MemoryFile, memory } from '#bridge';
import { perRun } from '#platform';
import { push } from '#services/base';
import { regenerateMemoryIndexAllProjects } from './index-file';
import { scanAndSync } from './mirror';
import { listMemoryFiles } from './queries';

const lastBroadcast = perRun((): { memories?: MemoryFile[] } => ({}));

/** Brings the table, every MEMORY.md and the interface in step with the files. */
export function broadcastChange(memories = listMemoryFiles()): void {
  regenerateMemoryIndexAllProjects(memories);
  lastBroadcast().memories = memories;
  push(memory.onChanged, memories);
}

/** For the watcher, which also reports the store's own writes. */
export function broadcastIfChanged(): void {
  const memories = listMemoryFiles();
  if (!isDeepStrictEqual(memories, lastBroadcast().memories)) broadcastChange(memories);
}

/** Runs `change` on a fresh mirror and broadcasts once, also when it failed half-way. */
export function changeMemories<Result>(change: () => Result): Result {
  scanAndSync();
  try {
    return change();
  } finally {
    broadcastChange();
  }
}
