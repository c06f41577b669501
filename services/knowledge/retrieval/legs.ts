// The two searches over the stored chunks. One that fails finds nothing, and leaves the answer to the other.

import { getDb } from '#services/db';

/** The most neighbours that sqlite-vec finds. */
const MAX_NEIGHBOURS = 4096;

export interface Scope {
  collectionIds: string[];
  /** Single documents of other collections. */
  documentIds?: string[];
}

export interface Hit {
  chunkId: string;
  /** Lower is better. */
  score: number;
}

/** A "queued" document is being indexed again, and its old chunks count until then. */
const CHUNKS_IN_SCOPE = `
  SELECT rowid FROM rag_chunks WHERE document_id IN (
    SELECT id FROM rag_documents WHERE status IN ('ready', 'queued')
      AND (collection_id IN (SELECT value FROM json_each(@collections))
        OR id IN (SELECT value FROM json_each(@documents))))`;

/** Every word is quoted, so that none is taken for an operator, and any one of them is enough. */
export function runLexicalLeg(query: string, scope: Scope, k: number): Hit[] {
  const words = query.replaceAll('\0', '').match(/\S+/g) ?? [];
  const phrases = words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' OR ');
  // The plus sign keeps SQLite from running the search once for every chunk in scope.
  const search = `SELECT rowid AS found, bm25(rag_chunks_fts) AS score FROM rag_chunks_fts
    WHERE rag_chunks_fts MATCH @phrases AND +rowid IN (${CHUNKS_IN_SCOPE}) ORDER BY score LIMIT @k`;
  return phrases ? runLeg('lexical', search, scope, { phrases, k }) : [];
}

/** The scope is part of the neighbour search: filtered afterwards, a small collection would be crowded out. */
export function runVectorLeg(vector: Float32Array, scope: Scope, k: number): Hit[] {
  const search = `SELECT chunk_rowid AS found, distance AS score FROM rag_chunk_vec
    WHERE embedding MATCH @vector AND k = @k AND chunk_rowid IN (${CHUNKS_IN_SCOPE})`;
  return runLeg('vector', search, scope, { vector, k: Math.min(k, MAX_NEIGHBOURS) });
}

function runLeg(name: string, search: string, { collectionIds, documentIds = [] }: Scope, parameters: object): Hit[] {
  const sql = `WITH hits AS MATERIALIZED (${search})
    SELECT id AS chunkId, score FROM hits CROSS JOIN rag_chunks ON rag_chunks.rowid = found ORDER BY score, found`;
  const scope = { collections: JSON.stringify(collectionIds), documents: JSON.stringify(documentIds) };
  try {
    return getDb()
      .prepare<object, Hit>(sql)
      .all({ ...scope, ...parameters });
  } catch (error) {
    console.warn(`[rag-retrieve] ${name} leg failed:`, error);
    return [];
  }
}
