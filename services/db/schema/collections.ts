/*
 * Defines the storage for document search: a collection holds documents, a document holds chunks,
 * and chunks are indexed both by words and by vectors. Deleting a collection cascades to its
 * documents and on to their chunks, whose delete trigger then clears the full-text index. Vectors
 * are outside that chain. They have their own SQL text, since their table needs the sqlite-vec
 * extension and the others must be creatable without it. An embedding must have exactly 384 values
 * to fit.
 */
import { fullTextIndexSql } from './full-text';

/**
 * The order matters for `rag_chunks`: its table must exist before the full-text triggers are
 * attached to it. A chunk repeats the `collection_id` of its document, but only `document_id` is a
 * foreign key, so the database does not check that the two agree. Retrievals and attachments have
 * no foreign keys either and stay when a conversation or collection goes. In the unique index,
 * attaching collection 'k1' to conversation 'c1' without a document counts as ('c1', 'k1', ''), so
 * a second such row collides, though its `document_id` is NULL.
 */
export const DOCUMENT_COLLECTIONS_SQL = `
  CREATE TABLE IF NOT EXISTS rag_collections (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    description TEXT,
    embedder_id TEXT NOT NULL,
    chunk_size INTEGER NOT NULL DEFAULT 800,
    chunk_overlap INTEGER NOT NULL DEFAULT 100,
    workspace_path TEXT,
    project_id TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_rag_collections_updated ON rag_collections (updated_at DESC);

  CREATE TABLE IF NOT EXISTS rag_documents (
    id TEXT PRIMARY KEY,
    collection_id TEXT NOT NULL REFERENCES rag_collections (id) ON DELETE CASCADE,
    source_kind TEXT NOT NULL CHECK (source_kind IN ('file', 'paste', 'workspace', 'skill', 'memory', 'planning')),
    source_path TEXT,
    display_name TEXT NOT NULL,
    mime TEXT,
    bytes INTEGER,
    hash_sha256 TEXT NOT NULL,
    mtime INTEGER,
    status TEXT NOT NULL CHECK (status IN ('queued', 'loading', 'chunking', 'embedding', 'ready', 'error', 'stale')),
    status_detail TEXT,
    chunk_count INTEGER NOT NULL DEFAULT 0,
    ingested_at INTEGER,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_rag_documents_collection ON rag_documents (collection_id);
  CREATE INDEX IF NOT EXISTS idx_rag_documents_status ON rag_documents (status);
  CREATE INDEX IF NOT EXISTS idx_rag_documents_hash ON rag_documents (hash_sha256);

  CREATE TABLE IF NOT EXISTS rag_chunks (
    id TEXT PRIMARY KEY,
    document_id TEXT NOT NULL REFERENCES rag_documents (id) ON DELETE CASCADE,
    collection_id TEXT NOT NULL,
    chunk_index INTEGER NOT NULL,
    start_offset INTEGER NOT NULL,
    end_offset INTEGER NOT NULL,
    heading_path TEXT,
    page INTEGER,
    line_start INTEGER,
    line_end INTEGER,
    text TEXT NOT NULL,
    token_count INTEGER,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_rag_chunks_document ON rag_chunks (document_id, chunk_index);
  CREATE INDEX IF NOT EXISTS idx_rag_chunks_collection ON rag_chunks (collection_id);
  ${fullTextIndexSql('rag_chunks', ['text', 'heading_path'])}

  CREATE TABLE IF NOT EXISTS rag_retrievals (
    id TEXT PRIMARY KEY,
    message_id TEXT NOT NULL,
    conversation_id TEXT NOT NULL,
    query_text TEXT NOT NULL,
    query_kind TEXT NOT NULL,
    scopes_json TEXT NOT NULL,
    results_json TEXT NOT NULL,
    duration_ms INTEGER,
    created_at INTEGER NOT NULL,
    correlation_id TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_rag_retrievals_message ON rag_retrievals (message_id);
  CREATE INDEX IF NOT EXISTS idx_rag_retrievals_conversation ON rag_retrievals (conversation_id, created_at DESC);

  CREATE TABLE IF NOT EXISTS conversation_rag_attachments (
    conversation_id TEXT NOT NULL,
    collection_id TEXT,
    document_id TEXT,
    attached_at INTEGER NOT NULL
  );
  -- Nulls never collide in a unique index, hence the expressions. An upsert must name exactly this list.
  CREATE UNIQUE INDEX IF NOT EXISTS idx_conversation_rag_attachments_uniq
    ON conversation_rag_attachments (conversation_id, COALESCE(collection_id, ''), COALESCE(document_id, ''));
  CREATE INDEX IF NOT EXISTS idx_conversation_rag_attachments_conv ON conversation_rag_attachments (conversation_id);
`;

/**
 * `chunk_rowid` is the rowid of a `rag_chunks` row; bind it as a BigInt, for sqlite-vec refuses a JavaScript number.
 * Nothing ties the two tables together: whoever deletes chunks deletes their vectors first.
 */
export const VECTORS_SQL = `
  CREATE VIRTUAL TABLE IF NOT EXISTS rag_chunk_vec USING vec0(chunk_rowid INTEGER PRIMARY KEY, embedding FLOAT[384]);
`;
