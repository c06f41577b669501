/*
 * Answers reads of the memory files: a filtered list, one memory, a search, and the links that
 * lead nowhere. Each answer starts with `scanAndSync`, directly or through `listMemoryFiles`, and
 * takes its memories from that result. Search asks the table only for names, and the link check
 * compares slugs with the names of the listed memories.
 */
import { type BrokenMemoryLink, DEFAULT_PROJECT_SLUG, type MemoryFile, type MemoryFilter, memorySlug } from '#bridge';
import { newestFirst, scanAndSync } from './mirror';
import { matchNames } from './table';

export const DEFAULT_SEARCH_LIMIT = 50;
const MEMORY_LINK_RE = /\[\[([^[\]\r\n]+)\]\]/g;

export function listMemoryFiles({ type, projectSlug }: MemoryFilter = {}): MemoryFile[] {
  return newestFirst(scanAndSync()).filter(
    (memory) => (!type || memory.type === type) && (!projectSlug || memory.projectSlug === projectSlug),
  );
}

export function readMemoryFile(name: string): MemoryFile | null {
  return scanAndSync().get(name) ?? null;
}

/** By the full-text index where it understands the query, and as a substring otherwise. */
export function searchMemoryFiles(query: string, limit = DEFAULT_SEARCH_LIMIT): MemoryFile[] {
  const wanted = query.trim();
  if (!wanted) return [];
  const memories = scanAndSync();
  const names = matchNames(wanted, limit);
  // An empty list of names is a valid answer; only undefined leads to the substring search. A name
  // that the scan didn't find is dropped.
  if (names) return names.flatMap((name) => memories.get(name) ?? []);
  return newestFirst(memories)
    .filter(({ name, description, body }) =>
      `${name}\n${description}\n${body}`.toLowerCase().includes(wanted.toLowerCase()),
    )
    .slice(0, limit);
}

/** An empty slug takes all projects as one. */
export function getBrokenMemoryLinks(projectSlug = DEFAULT_PROJECT_SLUG): BrokenMemoryLink[] {
  const memories = listMemoryFiles({ projectSlug });
  const known = new Set(memories.map(({ name }) => name));
  return memories.flatMap(({ name, filePath, body }) =>
    extractLinks(body)
      .map(memorySlug)
      .filter((target) => !known.has(target) && target !== memorySlug(name))
      .map((target) => ({ from: name, fromFilePath: filePath, target })),
  );
}

function extractLinks(body: string): string[] {
  const texts = [...body.matchAll(MEMORY_LINK_RE)].map(([, text = '']) => text.trim());
  // Blank links such as `[[ ]]` must go here, since `memorySlug` would turn them into the target
  // `untitled`.
  return [...new Set(texts)].filter(Boolean);
}
