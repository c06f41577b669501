// The copy of the address mode's local storage (see page/saved-storage.ts).

import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Dragging the edge of a panel changes the storage many times a second. */
const WRITE_DELAY_MS = 500;

export function createSavedStorage(userData: string) {
  const file = join(userData, 'interface-storage.json');
  let { json, writable } = load(file);
  let pending: NodeJS.Timeout | undefined;

  function flush(): void {
    if (!pending) return;
    clearTimeout(pending);
    pending = undefined;
    try {
      writeFileSync(`${file}.tmp`, json, { mode: 0o600, flush: true });
      renameSync(`${file}.tmp`, file);
    } catch (error) {
      console.warn('[main] Cannot save the layout:', (error as Error).message);
    }
  }

  return {
    /** As JSON. */
    read: () => json,
    save(items: Record<string, string>): void {
      json = JSON.stringify(items);
      if (writable) pending ??= setTimeout(flush, WRITE_DELAY_MS);
    },
    flush,
  };
}

/** A file that is there but cannot be read is never written over. */
function load(file: string): { json: string; writable: boolean } {
  try {
    return { json: JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')) }), writable: true };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    if (code !== 'ENOENT') console.warn(`[main] Cannot read the layout in ${file}:`, message);
    return { json: '{}', writable: code === 'ENOENT' };
  }
}
