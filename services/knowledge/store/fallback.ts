// While the database is lost, the library lives in lists in memory. They are never written to the tables.

import type { RagAttachment, RagChunk, RagCollection, RagDocument } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { type Db, getDb, isDbUnavailableError } from '#services/db';

const FALLBACK_RETRY_MS = 30_000;

interface MemoryLists {
  collections: RagCollection[];
  documents: RagDocument[];
  chunks: RagChunk[];
  attachments: RagAttachment[];
}

/** `failedAt` is set while the database is lost: when that began, or when it was last probed. */
const fallback = perRun<{ failedAt?: number; lists: MemoryLists }>(() => ({
  lists: { collections: [], documents: [], chunks: [], attachments: [] },
}));

/** What `inMemory` answers is copied, so that no caller holds a record of the lists. */
export function withFallback<T>(inDatabase: (db: Db) => T, inMemory: (lists: MemoryLists) => T): T {
  const state = fallback();
  try {
    if (isDatabaseUsable()) return inDatabase(getDb());
  } catch (error) {
    if (!isDbUnavailableError(error)) throw error;
    const reason = errorMessage(error) || 'unknown';
    if (!state.failedAt) console.warn(`[rag-collections] persistence unavailable, falling back to memory: ${reason}`);
    state.failedAt ??= Date.now();
  }
  return structuredClone(inMemory(state.lists));
}

function isDatabaseUsable(): boolean {
  const state = fallback();
  if (state.failedAt === undefined) return true;
  if (Date.now() - state.failedAt < FALLBACK_RETRY_MS) return false;
  try {
    getDb().prepare('SELECT 1').get();
  } catch {
    state.failedAt = Date.now();
    return false;
  }
  console.warn('[rag-collections] database recovered — leaving memory fallback');
  state.failedAt = undefined;
  return true;
}

/** Answers how many records went. */
export function removeWhere<Stored>(list: Stored[], goes: (record: Stored) => boolean): number {
  const { length } = list;
  let kept = 0;
  for (const record of list) if (!goes(record)) list[kept++] = record;
  list.length = kept;
  return length - kept;
}

export function lastUpdatedFirst<Stored extends { updatedAt: number }>(list: Stored[]): Stored[] {
  return list.toSorted((a, b) => b.updatedAt - a.updatedAt);
}
