/*
 * Adds the turn a conversation was forked from, NULL for existing rows, and then the index, which
 * needs the column to exist.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const forkTurn: Migration = {
  version: 22,
  description: 'TC-4 — historical fork turn backlink',
  up(db) {
    safeAddColumn(db, 'conversations', 'forked_from_turn_id TEXT');
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_conversations_forked_from_turn
        ON conversations (forked_from_turn_id, created_at DESC)
    `);
  },
};
