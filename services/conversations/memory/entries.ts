// Memories as plain texts with a number: the view of "Remember this", the sources list and the `memory_add` tool.

import { DEFAULT_PROJECT_SLUG, type LegacyMemoryEntry, type MemoryFile } from '#bridge';
import { cutText } from '#services/base';
import { changeMemories } from './broadcast';
import { deleteMemoryFile, freeName, saveMemory, writeMemoryFile } from './changes';
import { mirror } from './mirror';
import { listMemoryFiles } from './queries';

export const DESCRIPTION_MAX_CHARS = 120;

/**
 * Oldest first. Memories that have no number yet receive one in this order, so among them the
 * older gets the lower.
 */
export function listMemories(): LegacyMemoryEntry[] {
  return listMemoryFiles()
    .sort((a, b) => a.createdAt - b.createdAt)
    .map(toLegacyEntry);
}

export function addMemory(content: string, sourceConversationId?: string): LegacyMemoryEntry {
  return toLegacyEntry(changeMemories(() => saveNewMemory(content, sourceConversationId)));
}

/**
 * The memory's old name is passed on as the title and as `replaces`, so the new text does not
 * rename it, and saveMemory carries its number over. If the first line of the new text is blank,
 * the old description stays. An unknown number answers null.
 */
export function updateMemory(id: number, content: string): LegacyMemoryEntry | null {
  const memory = findById(id);
  if (!memory) return null;
  const description = describe(content) || memory.description;
  return toLegacyEntry(writeMemoryFile({ ...memory, description, body: content, replaces: memory.name }));
}

export function deleteMemory(id: number): void {
  const memory = findById(id);
  if (memory) deleteMemoryFile(memory.name);
}

/** One addition inside `changeMemories`. It never overwrites a memory. */
export function saveNewMemory(
  content: string,
  sourceConversationId?: string,
  reserved?: Map<string, unknown>,
): MemoryFile {
  // Text whose first line is blank is named after "memory". Names in `reserved` are avoided like
  // those already taken.
  const name = freeName(firstLine(content) || 'memory', DEFAULT_PROJECT_SLUG, { reserved });
  return saveMemory({ name, description: describe(content), type: 'project', body: content, sourceConversationId });
}

function describe(content: string): string {
  return cutText(firstLine(content), DESCRIPTION_MAX_CHARS);
}

/**
 * Finds only numbers that are already in the mirror. A number whose memory is gone answers
 * undefined.
 */
function findById(id: number): MemoryFile | undefined {
  const { memories, legacyIds } = mirror();
  for (const [name, number] of legacyIds) if (number === id) return memories.get(name);
  return undefined;
}

/**
 * An entry without a source conversation lacks the field altogether instead of holding null.
 */
function toLegacyEntry({ body, sourceConversationId, ...memory }: MemoryFile): LegacyMemoryEntry {
  const entry = { id: rememberRowId(memory.name), content: body, ...memory };
  return sourceConversationId === null ? entry : { ...entry, sourceConversationId };
}

/**
 * A name keeps its number for as long as the mirror holds it. The counter moves only for a new
 * name: at 7, that name gets 7 and the next new one 8.
 */
function rememberRowId(name: string): number {
  const state = mirror();
  const id = state.legacyIds.get(name) ?? state.nextLegacyId++;
  state.legacyIds.set(name, id);
  return id;
}

/**
 * "  Buy milk \nsoon" gives "Buy milk", and text that starts with a line break gives an empty
 * string.
 */
export function firstLine(text: string): string {
  return (text.split('\n', 1)[0] ?? '').trim();
}
