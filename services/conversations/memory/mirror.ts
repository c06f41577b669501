// The files are the truth: users edit them, and a headless run may write beside this process. So every operation
// begins with a scan, which brings the mirror in this process and the table in step with them.

import { readFileSync, type Stats, statSync } from 'node:fs';
import { basename } from 'node:path';
import type { MemoryFile } from '#bridge';
import { perRun } from '#platform';
import { listMemoryPaths } from './folders';
import { type MemoryText, parseMemoryMarkdown } from './format';
import { type MemoriesByName, readRows, updateRows } from './table';

export const mirror = perRun(() => ({
  memories: new Map() as MemoriesByName,
  /** Files that bear the name of a newer one. */
  hidden: [] as MemoryFile[],
  legacyIds: new Map<string, number>(),
  nextLegacyId: 1,
}));

/** By path. Parsing is most of a scan's work, and file times are too coarse to tell that a text is unchanged. */
const parsedFiles = perRun(() => new Map<string, { text: string; parsed: MemoryText }>());

export function scanAndSync(): MemoriesByName {
  const state = mirror();
  // Rows first: another process writes its file before its row, so no row seen here is newer than the scan.
  const rows = readRows();
  const files = listMemoryPaths();
  const found: MemoriesByName = new Map();
  const parsed = files.flatMap(({ projectSlug, filePath }) => parseFile(projectSlug, filePath) ?? []);
  state.hidden = [];
  // Oldest first, so that what was just written is not hidden by its namesake in another project.
  for (const memory of parsed.sort((a, b) => a.updatedAt - b.updatedAt)) {
    const namesake = found.get(memory.name);
    if (namesake) state.hidden.push(namesake);
    found.set(memory.name, withOrigin(memory, rows?.get(memory.name) ?? state.memories.get(memory.name)));
  }
  state.memories = found;
  keepOnly(state.legacyIds, found);
  keepOnly(parsedFiles(), new Set(files.map(({ filePath }) => filePath)));
  if (rows) updateRows(rows, found);
  return found;
}

/** Undefined for what cannot be read as a memory. */
export function parseFile(projectSlug: string, filePath: string): MemoryFile | undefined {
  try {
    const stats = statSync(filePath);
    if (!stats.isFile()) return undefined; // Reading a pipe would never end.
    const text = readFileSync(filePath, 'utf8');
    const known = parsedFiles().get(filePath);
    const parsed = known?.text === text ? known.parsed : parseMemoryMarkdown(text, basename(filePath).slice(0, -3));
    parsedFiles().set(filePath, { text, parsed });
    return { ...parsed, projectSlug, filePath, sourceConversationId: null, ...fileTimes(stats) };
  } catch (error) {
    console.error('[memory-store] failed to parse file', filePath, error);
    return undefined;
  }
}

export function fileTimes({ birthtimeMs, ctimeMs, mtimeMs }: Stats): Pick<MemoryFile, 'createdAt' | 'updatedAt'> {
  return { createdAt: Math.floor(birthtimeMs || ctimeMs), updatedAt: Math.floor(mtimeMs) };
}

/** A memory keeps when and where it came about, however often its file is written anew. */
export function withOrigin(memory: MemoryFile, earlier: MemoryFile | undefined): MemoryFile {
  if (!earlier) return memory;
  return { ...memory, createdAt: earlier.createdAt, sourceConversationId: earlier.sourceConversationId };
}

export function newestFirst(memories: MemoriesByName): MemoryFile[] {
  return [...memories.values()].sort((a, b) => b.updatedAt - a.updatedAt || (a.name < b.name ? -1 : 1));
}

function keepOnly(map: Map<string, unknown>, keys: { has(key: string): boolean }): void {
  for (const key of map.keys()) if (!keys.has(key)) map.delete(key);
}
