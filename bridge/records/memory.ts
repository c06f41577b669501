export const MEMORY_TYPES = ['user', 'feedback', 'project', 'reference'] as const;
export type MemoryType = (typeof MEMORY_TYPES)[number];

/** Where a memory is saved unless a project is named. */
export const DEFAULT_PROJECT_SLUG = '__global__';

export function isMemoryType(value: unknown): value is MemoryType {
  return MEMORY_TYPES.includes(value as MemoryType);
}

export interface MemoryFile {
  /** Unique over all projects. A hand-written file may carry any name, and be called otherwise. */
  name: string;
  projectSlug: string;
  description: string;
  type: MemoryType;
  body: string;
  filePath: string;
  sourceConversationId: string | null;
  createdAt: number;
  updatedAt: number;
}

/** A memory addressed by a number, which holds for one run of the program. */
export interface LegacyMemoryEntry extends Omit<MemoryFile, 'body' | 'sourceConversationId'> {
  id: number;
  content: string;
  sourceConversationId?: string;
}

export interface MemoryFilter {
  type?: MemoryType;
  projectSlug?: string;
}

export interface MemoryWriteInput {
  /** The memory is stored under the slug of this. */
  name: string;
  type: MemoryType;
  body: string;
  description?: string;
  projectSlug?: string;
  sourceConversationId?: string | null;
  /** The name of the memory being edited. Its old file goes, and no other memory is overwritten. */
  replaces?: string;
  /** The `updatedAt` of the memory as the editor opened it. The write is refused when it has changed since. */
  expectedUpdatedAt?: number;
}

export type MemoryExportEntry = Omit<MemoryFile, 'filePath' | 'sourceConversationId'>;

export interface BrokenMemoryLink {
  from: string;
  fromFilePath: string;
  /** The slug that names no memory of the project. */
  target: string;
}
