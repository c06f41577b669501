// A vector is tied to its chunk only by a row id, and row ids are used again. So `rag_embedder_meta` vouches for the
// vector table: while it has its row, every vector belongs to its chunk and is of the model named there. Whoever
// cannot keep that true deletes the row, and the table is emptied before it is used again.

import { type Db, isVecAvailable, transaction, VECTORS_SQL } from '#services/db';
import { getEmbedder } from '../embeddings/catalog';
import { withFallback } from './fallback';
import { queryRecords } from './rows';

export interface Embedded {
  embedderId: string;
  vectors: Float32Array[];
}

/** The table can be missing although the extension is loaded. */
export function canStoreVectors(): boolean {
  return withFallback(hasVectorTable, () => false);
}

function hasVectorTable(db: Db): boolean {
  return isVecAvailable() && Boolean(db.prepare("SELECT 1 FROM sqlite_master WHERE name = 'rag_chunk_vec'").get());
}

/** Undefined while the vector table cannot be trusted. */
export function storedEmbedderId(): string | undefined {
  const read = (db: Db) => db.prepare<[], string>('SELECT embedder_id FROM rag_embedder_meta').pluck().get();
  return getEmbedder(withFallback(read, () => undefined))?.id;
}

/** Drops all vectors, unless they are of this model. */
export function switchVectorsTo(embedderId: string): void {
  if (storedEmbedderId() === embedderId) return;
  withFallback(
    () => transaction((db) => (hasVectorTable(db) ? startAfresh(db, embedderId) : distrustVectors(db))),
    () => {},
  );
}

function startAfresh(db: Db, embedderId: string): void {
  // Far quicker than deleting the rows.
  db.exec(`DROP TABLE rag_chunk_vec; ${VECTORS_SQL}`);
  db.prepare(
    "REPLACE INTO rag_embedder_meta (id, embedder_id, dimensions, stamped_at) VALUES ('singleton', ?, ?, ?)",
  ).run(embedderId, getEmbedder(embedderId)?.dimensions, Date.now());
}

function distrustVectors(db: Db): void {
  db.exec('DELETE FROM rag_embedder_meta');
}

/** Part of the transaction that adds these chunks. Vectors of a model that is no longer the table's are dropped. */
export function writeVectors(db: Db, rowids: number[], embedded?: Embedded): void {
  if (!hasVectorTable(db)) distrustVectors(db);
  else if (embedded) {
    if (!storedEmbedderId()) startAfresh(db, embedded.embedderId);
    if (storedEmbedderId() !== embedded.embedderId) return;
    deleteVectors(db, rowids);
    const insert = db.prepare('INSERT INTO rag_chunk_vec (chunk_rowid, embedding) VALUES (?, ?)');
    for (const [index, rowid] of rowids.entries()) insert.run(BigInt(rowid), embedded.vectors[index]);
  }
}

/** Part of the transaction that deletes these chunks. */
export function deleteVectors(db: Db, rowids: number[]): void {
  if (rowids.length === 0) return;
  if (hasVectorTable(db)) {
    const remove = db.prepare('DELETE FROM rag_chunk_vec WHERE chunk_rowid = ?');
    for (const rowid of rowids) remove.run(BigInt(rowid));
  } else distrustVectors(db);
}

/** Their row ids. */
export function findChunksWithoutVector(): number[] {
  if (!canStoreVectors()) return [];
  const lacking = storedEmbedderId() ? 'WHERE rowid NOT IN (SELECT chunk_rowid FROM rag_chunk_vec)' : '';
  return withFallback(
    (db) => db.prepare<[], number>(`SELECT rowid FROM rag_chunks ${lacking}`).pluck().all(),
    () => [],
  );
}

export function readChunkTexts(rowids: number[]): { id: string; text: string }[] {
  const sql = 'SELECT id, text FROM rag_chunks WHERE rowid IN (SELECT value FROM json_each(@rowids))';
  return queryRecords(sql, { rowids: JSON.stringify(rowids) });
}

/** For chunks that are stored already. They are named by id, since one may have gone and its row id be another's. */
export function addVectors(chunkIds: string[], { embedderId, vectors }: Embedded): void {
  transaction((db) => {
    const find = db.prepare<[string], number>('SELECT rowid FROM rag_chunks WHERE id = ?').pluck();
    const rowids = chunkIds.map((id) => find.get(id));
    const remaining = rowids.filter((rowid) => rowid !== undefined);
    writeVectors(db, remaining, { embedderId, vectors: vectors.filter((_, index) => rowids[index] !== undefined) });
  });
}
