/*
 * Adds columns to conversations for where a fork came from and what it was seeded with, and an
 * index to list a conversation's forks, newest first.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const forkLineage: Migration = {
  version: 11,
  description: 'PS11 fork lineage and seed metadata columns',
  up(db) {
    safeAddColumn(db, 'conversations', 'forked_from_id TEXT');
    safeAddColumn(db, 'conversations', 'forked_from_message_id TEXT');
    safeAddColumn(db, 'conversations', 'seed_blob TEXT');
    // SQLite adds a NOT NULL column only with a default; existing conversations read as 'none'.
    safeAddColumn(
      db,
      'conversations',
      `seed_source_kind TEXT NOT NULL DEFAULT 'none'
        CHECK (seed_source_kind IN ('none', 'message', 'block', 'transcript-range', 'custom'))`,
    );
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_conversations_forked_from ON conversations (forked_from_id, created_at DESC)
    `);
  },
};
