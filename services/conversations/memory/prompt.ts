// The two memory blocks of the system prompt. Each is empty when there is nothing to show.

import { listMemories } from './entries';
import { loadMemoryIndex, MEMORY_INDEX_MAX_LINES, NO_MEMORIES } from './index-file';

/** The heading and the count of those left out, each with its blank line, come on top. */
const INDEX_BLOCK_MAX_LINES = MEMORY_INDEX_MAX_LINES + 4;

export function buildMemoryBlock(): string {
  const lines = listMemories().map(({ content }, index) => `${index + 1}. ${content}`);
  return lines.length === 0 ? '' : ['<memory>', ...lines, '</memory>'].join('\n');
}

export function buildMemoryIndexBlock(projectSlug?: string): string {
  const index = loadMemoryIndex(projectSlug).trim();
  if (!index || index.toLowerCase().includes(NO_MEMORIES)) return '';
  return ['<memory_index>', ...index.split('\n', INDEX_BLOCK_MAX_LINES), '</memory_index>'].join('\n');
}
