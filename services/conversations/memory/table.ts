// The table `memory_index` adds two things to the files: full-text search, and when and where a memory came about.
// The store works without it, so no function here throws.

import { isDeepStrictEqual } from 'node:util';
import type { MemoryFile } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { getDb, trackDatabaseLoss, transaction } from '#services/db';

const SELECT_ALL = `
  SELECT name, project_slug AS projectSlug, description, type, body, file_path AS filePath,
    source_conversation_id AS sourceConversationId, created_at AS createdAt, updated_at AS updatedAt
  FROM memory_index`;

const UPSERT = `
  INSERT INTO memory_index
    (name, project_slug, description, type, body, file_path, source_conversation_id, created_at, updated_at)
  VALUES (@name, @projectSlug, @description, @type, @body, @filePath, @sourceConversationId, @createdAt, @updatedAt)
  ON CONFLICT (name) DO UPDATE SET project_slug = @projectSlug, description = @description, type = @type,
    body = @body, file_path = @filePath, updated_at = @updatedAt`;

const MATCH = `
  SELECT memory_index.name FROM memory_index_fts JOIN memory_index ON memory_index.rowid = memory_index_fts.rowid
  WHERE memory_index_fts MATCH ? ORDER BY rank LIMIT ?`;

export type MemoriesByName = Map<string, MemoryFile>;

/** `inStep` tells whether the last update left the table equal to the files. */
const table = perRun(() => ({ inStep: false }));
const database = trackDatabaseLoss('memory-store', 'SQLite mirror');

export function readRows(): MemoriesByName | undefined {
  table().inStep = false;
  return attempt(() => {
    const rows = getDb().prepare<[], MemoryFile>(SELECT_ALL).all();
    return new Map(rows.map((row) => [row.name, row]));
  });
}

/** Writes what differs, so it also makes up for updates that failed. With nothing to write it takes no lock. */
export function updateRows(rows: MemoriesByName, memories: MemoriesByName): void {
  const gone = [...rows.keys()].filter((name) => !memories.has(name));
  const changed = [...memories.values()].filter((memory) => !isDeepStrictEqual(memory, rows.get(memory.name)));
  attempt(() => {
    if (gone.length > 0 || changed.length > 0) writeRows(gone, changed);
    table().inStep = true;
  });
}

/** The names of the best matches. Undefined when the table is behind, or the query is not in its language. */
export function matchNames(query: string, limit: number): string[] | undefined {
  if (!table().inStep) return undefined;
  try {
    return getDb().prepare<[string, number], string>(MATCH).pluck().all(query, limit);
  } catch {
    // SQLite quotes the query in its error, so the error tells nothing about the state of the database.
    return undefined;
  }
}

function writeRows(gone: string[], changed: MemoryFile[]): void {
  transaction((db) => {
    const remove = db.prepare('DELETE FROM memory_index WHERE name = ?');
    const upsert = db.prepare(UPSERT);
    for (const name of gone) remove.run(name);
    for (const memory of changed) upsert.run(memory);
  });
}

function attempt<Result>(work: () => Result): Result | undefined {
  try {
    return database.attempt(work);
  } catch (error) {
    console.warn('[memory-store] SQLite mirror not updated:', errorMessage(error));
    return undefined;
  }
}
