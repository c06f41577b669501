/*
 * Adds closed_at to conversations and indexes it. Existing rows get NULL, so none becomes closed
 * by the upgrade.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const taskClosing: Migration = {
  version: 23,
  description: 'TC-5 — recoverable task close metadata',
  up(db) {
    safeAddColumn(db, 'conversations', 'closed_at INTEGER');
    db.exec('CREATE INDEX IF NOT EXISTS idx_conversations_closed ON conversations (closed_at)');
  },
};
