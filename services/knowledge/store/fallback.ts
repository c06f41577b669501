// While the database is lost, the library lives in lists in memory. They are never written to the tables.

import type { RagAttachment, RagChunk, RagCollection, RagDocument } from '#bridge';
import { perRun } from '#platform';
import { type Db, getDb, trackDatabaseOutage } from '#services/db';

interface MemoryLists {
  collections: RagCollection[];
  documents: RagDocument[];
  chunks: RagChunk[];
  attachments: RagAttachment[];
}

const database = trackDatabaseOutage('rag-collections');
const lists = perRun<MemoryLists>(() => ({ collections: [], documents: [], chunks: [], attachments: [] }));

/** What `inMemory` answers is copied, so that no caller holds a record of the lists. */
export function withFallback<T>(inDatabase: (db: Db) => T, inMemory: (lists: MemoryLists) => T): T {
  return database.attempt(
    () => inDatabase(getDb()),
    () => structuredClone(inMemory(lists())),
  );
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
