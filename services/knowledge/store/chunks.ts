import { randomUUID } from 'node:crypto';
import type { RagChunk } from '#bridge';
import { transaction } from '#services/db';

const ABSENT = { headingPath: null, page: null, lineStart: null, lineEnd: null, tokenCount: null };

/** Stores all of them or none; triggers index their words. A chunk's row id is its key in the indexes. */
export function insertChunks(chunks: Omit<RagChunk, 'id' | 'createdAt'>[]): { rowids: number[]; ids: string[] } {
  if (chunks.length === 0) return { rowids: [], ids: [] };
  const createdAt = Date.now();
  const rows = chunks.map((chunk) => ({ ...ABSENT, ...chunk, id: randomUUID(), createdAt }));
  const rowids = transaction((db) => {
    const insert = db.prepare(
      `INSERT INTO rag_chunks (id, document_id, collection_id, chunk_index, start_offset, end_offset, heading_path,
         page, line_start, line_end, text, token_count, created_at)
       VALUES (@id, @documentId, @collectionId, @chunkIndex, @startOffset, @endOffset, @headingPath,
         @page, @lineStart, @lineEnd, @text, @tokenCount, @createdAt)`,
    );
    return rows.map((row) => Number(insert.run(row).lastInsertRowid));
  });
  return { rowids, ids: rows.map(({ id }) => id) };
}
