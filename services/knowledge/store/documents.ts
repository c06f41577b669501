// Deleting a large document takes many transactions. So it first becomes "stale", which hides it from every read
// and search, and is then cleared away. What a crash leaves of it is cleared at the next start.

import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RagDocument } from '#bridge';
import { transaction } from '#services/db';
import { moveAttachments } from './attachments';
import { deleteChunksForDocument } from './chunks';
import { lastUpdatedFirst, removeWhere, withFallback } from './fallback';
import { queryRecords } from './rows';

/**
 * The omitted fields are not the caller's to set: `insertDocument` fills in three of them, and
 * `ingestedAt` stays absent until a patch brings it.
 */
type DocumentInput = Omit<RagDocument, 'id' | 'chunkCount' | 'ingestedAt' | 'updatedAt'>;

interface DocumentPatch extends Partial<Pick<RagDocument, 'status' | 'chunkCount' | 'ingestedAt'>> {
  /** Null clears it. */
  statusDetail?: string | null;
}

/**
 * It ends inside a WHERE clause, so callers append their conditions with AND.
 */
const SELECT = `SELECT id, collection_id AS collectionId, source_kind AS sourceKind, source_path AS sourcePath,
  display_name AS displayName, mime, bytes, hash_sha256 AS hashSha256, mtime, status, status_detail AS statusDetail,
  chunk_count AS chunkCount, ingested_at AS ingestedAt, updated_at AS updatedAt
  FROM rag_documents WHERE status <> 'stale'`;

/**
 * Each named parameter must exist in the bound object, but an optional field may be missing from a
 * record. Spread first, these nulls fill the gaps and give way to real values.
 */
const ABSENT = { sourcePath: null, mime: null, bytes: null, mtime: null, statusDetail: null, ingestedAt: null };

export function insertDocument(input: DocumentInput): RagDocument {
  for (const field of ['collectionId', 'displayName', 'hashSha256'] as const) {
    if (!input[field]) throw new Error(`insertDocument: ${field} is required`);
  }
  // A document starts with no chunks; the count comes later through `updateDocument`.
  const document = { ...input, id: randomUUID(), chunkCount: 0, updatedAt: Date.now() };
  const sql = `INSERT INTO rag_documents (id, collection_id, source_kind, source_path, display_name, mime, bytes,
      hash_sha256, mtime, status, status_detail, chunk_count, updated_at)
    VALUES (@id, @collectionId, @sourceKind, @sourcePath, @displayName, @mime, @bytes,
      @hashSha256, @mtime, @status, @statusDetail, @chunkCount, @updatedAt)`;
  withFallback(
    (db) => void db.prepare(sql).run({ ...ABSENT, ...document }),
    ({ documents }) => void documents.push({ ...document }),
  );
  return document;
}

/**
 * Reading through `getDocument` means that a stale document counts as missing. It cannot be
 * revived by a late patch, and a second `deleteDocument` answers false.
 */
export function updateDocument(id: string, { statusDetail, ...patch }: DocumentPatch): RagDocument | null {
  const old = getDocument(id);
  if (!old) return null;
  const document = { ...old, ...patch, updatedAt: Date.now() };
  // Undefined leaves the detail as it was, null removes it.
  if (statusDetail !== undefined) document.statusDetail = statusDetail ?? undefined;
  const sql = `UPDATE rag_documents SET status = @status, status_detail = @statusDetail, chunk_count = @chunkCount,
    ingested_at = @ingestedAt, updated_at = @updatedAt WHERE id = @id`;
  // The lists may not hold the record if the read above still came from the database. The empty
  // object then takes the change and is dropped.
  withFallback(
    (db) => void db.prepare(sql).run({ ...ABSENT, ...document }),
    ({ documents }) => void Object.assign(documents.find((held) => held.id === id) ?? {}, document),
  );
  return document;
}

export function getDocument(id: string): RagDocument | null {
  return withFallback(
    () => queryRecords<RagDocument>(`${SELECT} AND id = @id`, { id })[0] ?? null,
    ({ documents }) => documents.find((held) => held.id === id && held.status !== 'stale') ?? null,
  );
}

export function listDocuments(collectionId: string): RagDocument[] {
  return withFallback(
    () => queryRecords(`${SELECT} AND collection_id = @collectionId ORDER BY updated_at DESC`, { collectionId }),
    ({ documents }) =>
      lastUpdatedFirst(documents.filter((held) => held.collectionId === collectionId && held.status !== 'stale')),
  );
}

/** The first that is ready, else the earliest. */
export function findDocumentByHash(collectionId: string, hash: string): RagDocument | null {
  // Row order puts the earliest match first, which the last line relies on when none is ready.
  const sql = `${SELECT} AND collection_id = @collectionId AND hash_sha256 = @hash ORDER BY rowid`;
  const matches = withFallback<RagDocument[]>(
    () => queryRecords(sql, { collectionId, hash }),
    ({ documents }) => documents.filter((held) => held.collectionId === collectionId && held.hashSha256 === hash),
  );
  // With an 'error' document followed by a 'ready' one of the same hash, the second is the answer.
  return matches.find(({ status }) => status === 'ready') ?? matches[0] ?? null;
}

/** The document is gone for every reader as soon as this is called. */
export async function deleteDocument(id: string): Promise<boolean> {
  // Hiding comes before the first await. If clearing then fails, the row stays stale and
  // `settleInterruptedDocuments` finds it.
  if (!updateDocument(id, { status: 'stale' })) return false;
  await clearAway(id);
  return true;
}

/** One transaction patches the successor, gives it the old document's attachments and hides that one. */
export async function replaceDocument(oldId: string, successorId: string, patch: DocumentPatch): Promise<void> {
  // The successor is patched first, since this is the step that can refuse. When it throws, the
  // old document is still visible and keeps its attachments.
  const replace = () => {
    if (!updateDocument(successorId, patch)) throw new Error('document removed during ingest');
    moveAttachments(oldId, successorId);
    updateDocument(oldId, { status: 'stale' });
  };
  withFallback(() => transaction(replace), replace);
  // The replacement already holds at this point, so a failure to clear is only logged and the
  // caller still succeeds.
  await clearAway(oldId).catch((error) => console.warn('[rag-collections] replaced document not cleared:', error));
}

async function clearAway(id: string): Promise<void> {
  // Chunks go before the row. As long as the stale row exists, an interrupted clearing can be
  // found and resumed.
  await deleteChunksForDocument(id);
  withFallback(
    (db) => void db.prepare('DELETE FROM rag_documents WHERE id = ?').run(id),
    ({ documents }) => void removeWhere(documents, (held) => held.id === id),
  );
}

/** Mends what a quit or a crash left half done. No ingest may be running. */
export async function settleInterruptedDocuments(): Promise<void> {
  const hasChunks = 'EXISTS (SELECT 1 FROM rag_chunks WHERE document_id = rag_documents.id)';
  const settle = () =>
    transaction((db) => {
      // The order of the two updates matters. A queued document with 12 chunks becomes ready with
      // a count of 12, and the second update then no longer matches it. Reversed, it would end as
      // an error and lose its chunks below. A queued one that has neither chunks nor an ingest
      // time does become an error.
      db.exec(`
        UPDATE rag_documents SET status = 'ready',
            chunk_count = (SELECT count(*) FROM rag_chunks WHERE document_id = rag_documents.id)
          WHERE status = 'queued' AND (ingested_at IS NOT NULL OR ${hasChunks});
        UPDATE rag_documents SET status = 'error', status_detail = 'interrupted', chunk_count = 0
          WHERE status IN ('queued', 'loading', 'chunking', 'embedding')`);
      // Read after the updates, so that documents just marked as errors are included if they still
      // have chunks.
      return queryRecords<Pick<RagDocument, 'id' | 'status'>>(
        `SELECT id, status FROM rag_documents WHERE status = 'stale' OR (status = 'error' AND ${hasChunks})`,
      );
    });
  // The lists in memory do not outlive a quit, so there is nothing to mend in them.
  for (const { id, status } of withFallback(settle, () => [])) {
    // A failed document keeps its row, which still tells of the error, and loses only its chunks.
    await (status === 'stale' ? clearAway(id) : deleteChunksForDocument(id));
    await nextTurn();
  }
}
