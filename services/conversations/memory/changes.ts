import { existsSync, rmSync, statSync } from 'node:fs';
import {
  DEFAULT_PROJECT_SLUG,
  firstFreeName,
  type MemoryFile,
  type MemoryWriteInput,
  memorySlug,
  slugLosesLetters,
} from '#bridge';
import { errorMessage, trimmedText, writeFileAtomic } from '#services/base';
import { broadcastChange, changeMemories } from './broadcast';
import { ensureProjectDir, isSamePath, listMemoryPaths, memoryFilePath } from './folders';
import { asMemoryType, serializeMemoryMarkdown } from './format';
import { fileTimes, mirror, parseFile, withOrigin } from './mirror';
import { readMemoryFile } from './queries';

export function writeMemoryFile(input: MemoryWriteInput): MemoryFile {
  return changeMemories(() => saveMemory(input));
}

/** False when there is no such memory. A file that cannot be removed raises. */
export function deleteMemoryFile(name: string): boolean {
  const memory = readMemoryFile(name);
  if (!memory) return false;
  rmSync(memory.filePath, { force: true });
  // A file that was hidden behind the name must not inherit the number.
  mirror().legacyIds.delete(name);
  broadcastChange();
  return true;
}

/** Removes all that it can, then fails naming the first file that stayed. */
export function clearAllMemories(): void {
  let firstFailure: string | undefined;
  for (const { filePath } of listMemoryPaths()) {
    try {
      rmSync(filePath, { force: true });
    } catch (error) {
      console.error('[memory-store] clearAll unlink failed', filePath, error);
      firstFailure ??= `Could not remove ${filePath}: ${errorMessage(error)}`;
    }
  }
  broadcastChange();
  if (firstFailure) throw new Error(firstFailure);
}

/** One write inside `changeMemories`. */
export function saveMemory(input: MemoryWriteInput): MemoryFile {
  const { memories, legacyIds } = mirror();
  const projectSlug = trimmedText(input.projectSlug) || DEFAULT_PROJECT_SLUG;
  const replaced = input.replaces === undefined ? undefined : memories.get(input.replaces);
  // Neither an edit nor a title that the slug cannot spell means to overwrite whatever has that slug.
  const sparesOthers = input.replaces !== undefined || slugLosesLetters(input.name);
  const name = sparesOthers ? freeName(input.name, projectSlug, { own: replaced }) : memorySlug(input.name);
  const earlier = replaced ?? memories.get(name);
  if (earlier && input.expectedUpdatedAt !== undefined && input.expectedUpdatedAt !== earlier.updatedAt) {
    throw new Error(`Memory "${earlier.name}" changed since it was opened.`);
  }

  const filePath = memoryFilePath(projectSlug, name);
  if (!sparesOthers) assertReplaceable(projectSlug, filePath, name);
  const text = {
    name,
    description: trimmedText(input.description),
    type: asMemoryType(input.type),
    body: input.body.trim(),
  };
  ensureProjectDir(projectSlug);
  writeFileAtomic(filePath, serializeMemoryMarkdown(text));
  const sourceConversationId = input.sourceConversationId || null;
  const written = { ...text, projectSlug, filePath, sourceConversationId, ...fileTimes(statSync(filePath)) };
  const memory = withOrigin(written, earlier);
  memories.set(name, memory);

  if (replaced) {
    if (!isSamePath(replaced.filePath, filePath)) rmSync(replaced.filePath, { force: true });
    const id = legacyIds.get(replaced.name);
    legacyIds.delete(replaced.name);
    if (id !== undefined) legacyIds.set(name, id);
  }
  return memory;
}

/** A name for this title that is not `reserved`, and belongs to no memory and no file unless they are `own`. */
export function freeName(
  title: string,
  projectSlug: string,
  { own, reserved }: { own?: MemoryFile; reserved?: Map<string, unknown> } = {},
): string {
  return firstFreeName(memorySlug(title), (name) => {
    const filePath = memoryFilePath(projectSlug, name);
    const isOthersName = reserved?.has(name) || (mirror().memories.has(name) && name !== own?.name);
    return isOthersName || (existsSync(filePath) && !(own && isSamePath(filePath, own.filePath)));
  });
}

/** Whoever writes a name means to replace that memory, not another text that lies where its file would. */
function assertReplaceable(projectSlug: string, filePath: string, name: string): void {
  if (!existsSync(filePath)) return;
  const stored = parseFile(projectSlug, filePath);
  if (!stored) throw new Error(`${filePath} cannot be read as a memory. Mend or remove it, or choose another name.`);
  if (memorySlug(stored.name) !== name) {
    throw new Error(`${filePath} holds the memory "${stored.name}". Choose another name.`);
  }
}
