import { fullTextIndexSql } from './full-text';

/** `memory_index` mirrors the memory files on disk; `memory_entries` is older and only read to make files of it. */
export const MEMORY_SQL = `
  CREATE TABLE IF NOT EXISTS memory_entries (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    content TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    source_conversation_id TEXT
  );

  CREATE TABLE IF NOT EXISTS memory_index (
    name TEXT PRIMARY KEY,
    project_slug TEXT NOT NULL,
    type TEXT NOT NULL CHECK (type IN ('user', 'feedback', 'project', 'reference')),
    description TEXT NOT NULL DEFAULT '',
    body TEXT NOT NULL,
    source_conversation_id TEXT,
    file_path TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_memory_index_type ON memory_index (type, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_memory_index_project ON memory_index (project_slug, updated_at DESC);
  ${fullTextIndexSql('memory_index', ['name', 'description', 'body'])}
`;
