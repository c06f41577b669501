/*
 * Creates a table whose id takes no text but 'singleton', so a second row under that id conflicts
 * and a new stamp must replace the old.
 */
import type { Migration } from './migration';

const EMBEDDER_META_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS rag_embedder_meta (
    id TEXT PRIMARY KEY CHECK (id = 'singleton'),
    embedder_id TEXT NOT NULL,
    dimensions INTEGER NOT NULL,
    stamped_at INTEGER NOT NULL
  );
`;

export const embedderMeta: Migration = {
  version: 2,
  description: 'PS7 embedder meta — record active embedder + dimensions for vec0 dim-guard',
  up: (db) => db.exec(EMBEDDER_META_SCHEMA_SQL),
};
