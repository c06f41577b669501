/*
 * Connects the memory channels of the bridge to the functions that do the work. What a caller
 * sends may have any shape at run time, so several handlers narrow their arguments first: required
 * values that do not fit throw, optional ones are dropped. A lookup that comes back empty is
 * turned into an error by `notFound`.
 */
import { isMemoryType, MEMORY_TYPES, type MemoryFilter, type MemoryWriteInput, memory } from '#bridge';
import { asPositiveInt, asString, handle, isRecord, requiredText } from '#services/base';
import { clearAllMemories, deleteMemoryFile, writeMemoryFile } from './changes';
import { addMemory, deleteMemory, listMemories, updateMemory } from './entries';
import { loadMemoryIndex } from './index-file';
import {
  DEFAULT_SEARCH_LIMIT,
  getBrokenMemoryLinks,
  listMemoryFiles,
  readMemoryFile,
  searchMemoryFiles,
} from './queries';
import { exportMemories, importMemories } from './transfer';

const MAX_SEARCH_LIMIT = 200;

export function registerMemoryHandlers(): void {
  handle(memory.list, (filter?) => (isRecord(filter) ? listMemoryFiles(parseFilter(filter)) : listMemories()));
  handle(memory.add, (content) => addMemory(content));
  handle(memory.update, (id, content) => updateMemory(id, content) ?? notFound());
  handle(memory.delete, (idOrName) => {
    // An id that matches nothing passes silently, because no result is looked at here, while an
    // unknown name is an error.
    if (typeof idOrName !== 'string') deleteMemory(Number(idOrName));
    else if (!deleteMemoryFile(idOrName)) notFound();
  });
  handle(memory.clear, clearAllMemories);
  handle(memory.export, exportMemories);
  handle(memory.import, (entries) => importMemories(typeof entries === 'string' ? JSON.parse(entries) : entries));
  handle(memory.write, (payload) => writeMemoryFile(parseWrite(payload)));
  handle(memory.read, (name) => readMemoryFile(requiredText(name, 'name')) ?? notFound());
  handle(memory.listBrokenLinks, (projectSlug?) => getBrokenMemoryLinks(textOrNone(projectSlug)));
  handle(memory.readIndex, (projectSlug?) => loadMemoryIndex(textOrNone(projectSlug)));
  handle(memory.search, (query, limit?) => {
    if (typeof query !== 'string') throw new Error('query must be a string');
    // A limit of 1000 is cut to 200; 0 is not positive, so the default applies.
    return searchMemoryFiles(query, Math.min(asPositiveInt(limit) ?? DEFAULT_SEARCH_LIMIT, MAX_SEARCH_LIMIT));
  });
}

/**
 * An unknown type is dropped, not refused: `{ type: 'note' }` lists memories of every type.
 */
function parseFilter({ type, projectSlug }: MemoryFilter): MemoryFilter {
  return { type: isMemoryType(type) ? type : undefined, projectSlug: asString(projectSlug) };
}

/**
 * The first failing check decides the message: name, then type, then body. Optional fields of the
 * wrong type become undefined, so they count as not given and do not stop the write.
 */
function parseWrite(payload: unknown): MemoryWriteInput {
  if (!isRecord(payload)) throw new Error('memory:write requires a payload object');
  const { type, expectedUpdatedAt } = payload;
  const name = requiredText(payload.name, 'name');
  const body = asString(payload.body);
  if (!isMemoryType(type)) throw new Error(`type must be one of ${MEMORY_TYPES.join(', ')}`);
  if (!body) throw new Error('body is required');
  return {
    name,
    type,
    body,
    description: asString(payload.description),
    projectSlug: asString(payload.projectSlug),
    sourceConversationId: asString(payload.sourceConversationId),
    replaces: asString(payload.replaces),
    expectedUpdatedAt: typeof expectedUpdatedAt === 'number' ? expectedUpdatedAt : undefined,
  };
}

/** Unlike with `asString`, an empty text stays: as a project it means all of them. */
function textOrNone(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function notFound(): never {
  throw new Error('Memory entry not found');
}
