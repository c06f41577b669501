import type { Fields, MemoryExportEntry } from '#bridge';
import { asString, isRecord } from '#services/base';
import { changeMemories } from './broadcast';
import { saveMemory } from './changes';
import { saveNewMemory } from './entries';
import { DEFAULT_PROJECT_SLUG } from './folders';
import { asMemoryType, trimmedText } from './format';
import { mirror } from './mirror';
import { slugLosesLetters } from './names';
import { listMemoryFiles } from './queries';

export function exportMemories(): string {
  const entries = listMemoryFiles().map(
    ({ name, description, type, projectSlug, body, createdAt, updatedAt }): MemoryExportEntry => {
      return { name, description, type, projectSlug, body, createdAt, updatedAt };
    },
  );
  return JSON.stringify(entries, null, 2);
}

/** Stops at the first entry that cannot be written; those before it stay. */
export function importMemories(entries: unknown): void {
  if (!Array.isArray(entries)) throw new Error('Import JSON must be an array');
  changeMemories(() => {
    for (const entry of entries.filter(isRecord)) importEntry(entry);
  });
}

function importEntry(entry: Fields): void {
  const { body, content } = entry;
  const name = asString(entry.name);
  if (name && typeof body === 'string') {
    const projectSlug = trimmedText(entry.projectSlug) || DEFAULT_PROJECT_SLUG;
    const description = trimmedText(entry.description);
    // Such a name replaces nothing, so importing a file twice would double the memory.
    if (slugLosesLetters(name) && isStored(projectSlug, description, body.trim())) return;
    saveMemory({ name, description, type: asMemoryType(entry.type), body, projectSlug });
  } else if (typeof content === 'string') {
    saveNewMemory(content, asString(entry.sourceConversationId));
  }
}

function isStored(projectSlug: string, description: string, body: string): boolean {
  return [...mirror().memories.values()].some(
    (memory) => memory.projectSlug === projectSlug && memory.description === description && memory.body === body,
  );
}
