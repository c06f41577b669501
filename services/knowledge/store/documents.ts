import { randomUUID } from 'node:crypto';
import type { RagDocument } from '#bridge';
import { getDb } from '#services/db';
import { queryRecord } from './rows';

type DocumentInput = Omit<RagDocument, 'id' | 'chunkCount' | 'ingestedAt' | 'updatedAt'>;

interface DocumentPatch extends Partial<Pick<RagDocument, 'status' | 'chunkCount' | 'ingestedAt'>> {
  /** Null clears it. */
  statusDetail?: string | null;
}

const COLUMNS = `id, collection_id AS collectionId, source_kind AS sourceKind, source_path AS sourcePath,
  display_name AS displayName, mime, bytes, hash_sha256 AS hashSha256, mtime, status, status_detail AS statusDetail,
  chunk_count AS chunkCount, ingested_at AS ingestedAt, updated_at AS updatedAt`;

const ABSENT = { sourcePath: null, mime: null, bytes: null, mtime: null, statusDetail: null };

export function insertDocument(input: DocumentInput): RagDocument {
  for (const field of ['collectionId', 'displayName', 'hashSha256'] as const) {
    if (!input[field]) throw new Error(`insertDocument: ${field} is required`);
  }
  const document = { ...input, id: randomUUID(), chunkCount: 0, updatedAt: Date.now() };
  getDb()
    .prepare(
      `INSERT INTO rag_documents (id, collection_id, source_kind, source_path, display_name, mime, bytes, hash_sha256,
         mtime, status, status_detail, chunk_count, updated_at)
       VALUES (@id, @collectionId, @sourceKind, @sourcePath, @displayName, @mime, @bytes, @hashSha256,
         @mtime, @status, @statusDetail, @chunkCount, @updatedAt)`,
    )
    .run({ ...ABSENT, ...document });
  return document;
}

export function updateDocument(id: string, patch: DocumentPatch): RagDocument | null {
  const { status, statusDetail, chunkCount, ingestedAt } = patch;
  const keepsDetail = statusDetail === undefined ? 1 : 0;
  getDb()
    .prepare(
      `UPDATE rag_documents SET status = coalesce(@status, status), chunk_count = coalesce(@chunkCount, chunk_count),
         status_detail = iif(@keepsDetail, status_detail, @statusDetail),
         ingested_at = coalesce(@ingestedAt, ingested_at), updated_at = @now
       WHERE id = @id`,
    )
    .run({ id, status, statusDetail, keepsDetail, chunkCount, ingestedAt, now: Date.now() });
  return getDocument(id);
}

function getDocument(id: string): RagDocument | null {
  return queryRecord(`SELECT ${COLUMNS} FROM rag_documents WHERE id = @id`, { id });
}
