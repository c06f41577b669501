/*
 * Stores the text chunks of documents with their optional vectors, finds one by its id and deletes
 * those of a document. In the database, chunks and vectors are tied by rowid and change in the
 * same transaction, so neither is left without the other. The in-memory branch holds the chunks
 * alone. Deletion is split into slices with a pause between them, while an insert is one
 * transaction however many chunks it is given.
 */
import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RagChunk } from '#bridge';
import { transaction } from '#services/db';
import { removeWhere, withFallback } from './fallback';
import { queryRecords } from './rows';
import { deleteVectors, type Embedded, writeVectors } from './vectors';

/** How many chunks one transaction may write or delete without holding up the back end. */
export const SLICE_SIZE = 128;

const COLUMNS = `id, document_id AS documentId, collection_id AS collectionId, chunk_index AS chunkIndex,
  start_offset AS startOffset, end_offset AS endOffset, heading_path AS headingPath, page, line_start AS lineStart,
  line_end AS lineEnd, text, token_count AS tokenCount, created_at AS createdAt`;

/**
 * The insert binds named parameters, and a missing one makes it throw. These nulls stand in for
 * optional fields, and the chunk's own values override them.
 */
const ABSENT = { headingPath: null, page: null, lineStart: null, lineEnd: null, tokenCount: null };

/** Stores all of them or none, and answers their ids. Triggers index their words. */
export function insertChunks(inputs: Omit<RagChunk, 'id' | 'createdAt'>[], embedded?: Embedded): string[] {
  if (inputs.length === 0) return [];
  // Without vectors the count falls back to the number of chunks, so the check passes.
  const count = embedded?.vectors.length ?? inputs.length;
  if (count !== inputs.length) {
    throw new Error(`insertChunks: vectors.length (${count}) must match chunks.length (${inputs.length})`);
  }
  const createdAt = Date.now();
  // The ids are made before anything is stored, so both branches use the same ones and the answer
  // follows the order of the inputs.
  const chunks = inputs.map((input) => ({ ...input, id: randomUUID(), createdAt }));
  withFallback(
    () =>
      transaction((db) => {
        const insert = db.prepare(
          `INSERT INTO rag_chunks (id, document_id, collection_id, chunk_index, start_offset, end_offset, heading_path,
             page, line_start, line_end, text, token_count, created_at)
           VALUES (@id, @documentId, @collectionId, @chunkIndex, @startOffset, @endOffset, @headingPath,
             @page, @lineStart, @lineEnd, @text, @tokenCount, @createdAt)`,
        );
        // The rowids are in the order of the chunks, which is how each vector finds its row.
        // Number() is there because the driver's type allows a bigint.
        const rowids = chunks.map((chunk) => Number(insert.run({ ...ABSENT, ...chunk }).lastInsertRowid));
        // Inside the same transaction, so a failure here also takes back the chunks.
        writeVectors(db, rowids, embedded);
      }),
    (lists) => void lists.chunks.push(...chunks),
  );
  return chunks.map(({ id }) => id);
}

export function getChunk(id: string): RagChunk | null {
  return withFallback(
    () => queryRecords<RagChunk>(`SELECT ${COLUMNS} FROM rag_chunks WHERE id = @id`, { id })[0] ?? null,
    ({ chunks }) => chunks.find((chunk) => chunk.id === id) ?? null,
  );
}

/** Takes many transactions, so the document must have a status that keeps it out of searches. */
export async function deleteChunksForDocument(documentId: string): Promise<void> {
  // A full slice means there may be more: 300 chunks go as 128, 128 and 44, and 256 need a third,
  // empty round. The pause lets other work of the process run between transactions.
  while (deleteSlice(documentId) === SLICE_SIZE) await nextTurn();
}

function deleteSlice(documentId: string): number {
  // The query runs twice in one transaction, and the fixed order makes both runs name the same
  // rows.
  const slice = `SELECT rowid FROM rag_chunks WHERE document_id = ? ORDER BY chunk_index LIMIT ${SLICE_SIZE}`;
  return withFallback(
    () =>
      transaction((db) => {
        // The vectors go first, since their rowids can be looked up only while the chunks exist.
        deleteVectors(db, db.prepare<[string], number>(slice).pluck().all(documentId));
        return db.prepare(`DELETE FROM rag_chunks WHERE rowid IN (${slice})`).run(documentId).changes;
      }),
    ({ chunks }) => removeWhere(chunks, (chunk) => chunk.documentId === documentId),
  );
}
