import {
  DEFAULT_PROJECT_SLUG,
  type Fields,
  firstFreeName,
  type MemoryExportEntry,
  memorySlug,
  slugLosesLetters,
} from '#bridge';
import { asString, isRecord, trimmedText } from '#services/base';
import { changeMemories } from './broadcast';
import { freeName, saveMemory } from './changes';
import { saveNewMemory } from './entries';
import { asMemoryType } from './format';
import { mirror } from './mirror';
import { listMemoryFiles } from './queries';

/** A file hidden behind its name goes last and under a free one: clearing removes it too, and this is the backup. */
export function exportMemories(): string {
  const memories = listMemoryFiles();
  for (const memory of mirror().hidden) {
    const name = firstFreeName(memorySlug(memory.name), (taken) => memories.some(({ name }) => name === taken));
    memories.push({ ...memory, name });
  }
  const entries = memories.map(
    ({ name, description, type, projectSlug, body, createdAt, updatedAt }): MemoryExportEntry => {
      return { name, description, type, projectSlug, body, createdAt, updatedAt };
    },
  );
  return JSON.stringify(entries, null, 2);
}

/** Stops at the first entry that cannot be written; those before it stay. */
export function importMemories(entries: unknown): void {
  if (!Array.isArray(entries)) throw new Error('Import JSON must be an array');
  const records = entries.filter(isRecord);
  // Names that differ may share a slug. So that no entry overwrites another, each slug goes to one name: to the one
  // that spells it exactly, else to the first.
  const owners = new Map<string, string>();
  for (const name of records.flatMap(({ name }) => asString(name) ?? [])) {
    const slug = memorySlug(name);
    if (name === slug || !(owners.has(slug) || slugLosesLetters(name))) owners.set(slug, name);
  }
  changeMemories(() => {
    for (const entry of records) importEntry(entry, owners);
  });
}

function importEntry(entry: Fields, owners: Map<string, string>): void {
  const { body, content } = entry;
  const name = asString(entry.name);
  if (name && typeof body === 'string') {
    const projectSlug = trimmedText(entry.projectSlug) || DEFAULT_PROJECT_SLUG;
    const description = trimmedText(entry.description);
    const memory = { name, description, type: asMemoryType(entry.type), body, projectSlug };
    if (owners.get(memorySlug(name)) === name) saveMemory(memory);
    // A free name replaces nothing, so importing a file twice would double the memory.
    else if (!isStored(projectSlug, description, body.trim())) {
      saveMemory({ ...memory, name: freeName(name, projectSlug, { reserved: owners }) });
    }
  } else if (typeof content === 'string') {
    saveNewMemory(content, asString(entry.sourceConversationId), owners);
  }
}

function isStored(projectSlug: string, description: string, body: string): boolean {
  return [...mirror().memories.values()].some(
    (memory) => memory.projectSlug === projectSlug && memory.description === description && memory.body === body,
  );
}
