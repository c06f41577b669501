// MEMORY.md: a project's table of contents, for the user and for the system prompt.

import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { byTypeAndTitle, DEFAULT_PROJECT_SLUG, type MemoryFile, memoryTitle } from '#bridge';
import { errorCode, errorMessage, writeFileAtomic } from '#services/base';
import { listProjectSlugs, projectDir } from './folders';

const MEMORY_INDEX_FILENAME = 'MEMORY.md';
export const MEMORY_INDEX_MAX_LINES = 200;
export const NO_MEMORIES = '(no memories yet)';

/**
 * A missing file gives an empty text without a log line, since a project may not have an index
 * yet; other read errors are logged and give the same. An invalid slug still throws, because the
 * path is built before the `try`.
 */
export function loadMemoryIndex(projectSlug = DEFAULT_PROJECT_SLUG): string {
  const path = memoryIndexPath(projectSlug);
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') console.error('[memory-store] loadMemoryIndex failed:', errorMessage(error));
    return '';
  }
}

/**
 * Expects the memories of all projects together: a project without any in the list gets an index
 * that says it is empty. One project's failure is logged and the rest go on.
 */
export function regenerateMemoryIndexAllProjects(memories: MemoryFile[]): void {
  for (const slug of listProjectSlugs()) {
    try {
      const text = indexText(memories.filter(({ projectSlug }) => projectSlug === slug));
      // A missing index reads as '', which never equals the new text with its heading, so it is
      // created.
      if (text !== loadMemoryIndex(slug)) writeFileAtomic(memoryIndexPath(slug), text);
    } catch (error) {
      console.error(`[memory-store] regenerate MEMORY.md failed for ${slug}:`, errorMessage(error));
    }
  }
}

function memoryIndexPath(projectSlug: string): string {
  return join(projectDir(projectSlug), MEMORY_INDEX_FILENAME);
}

function indexText(memories: MemoryFile[]): string {
  // The sort works in place, on the copy that the caller's `filter` made. With 250 memories, 200
  // lines are listed and "(+ 50 more)" follows.
  const lines = memories.sort(byTypeAndTitle).slice(0, MEMORY_INDEX_MAX_LINES).map(indexLineFor);
  const leftOut = memories.length - lines.length;
  if (lines.length === 0) lines.push(`_${NO_MEMORIES}_`);
  if (leftOut > 0) lines.push('', `_(+ ${leftOut} more)_`);
  return `# Memory index\n\n${lines.join('\n')}\n`;
}

function indexLineFor(memory: MemoryFile): string {
  const hook = memory.description || `${memory.type} memory`;
  // Line breaks become spaces so that each memory stays one list item: "When\nto ship" is shown as
  // "When to ship".
  return `- [${memoryTitle(memory)}](${basename(memory.filePath)}) — ${hook}`.replace(/[\r\n]+/g, ' ');
}
