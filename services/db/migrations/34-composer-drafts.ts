/*
 * Creates the storage for unsent drafts and for the structured content of user messages.
 */
import type { Migration } from './migration';

/**
 * An owner has at most two draft rows, one for each field. The trigger clears them when the
 * conversation is deleted, while message content goes with its message through the foreign key.
 */
const COMPOSER_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS composer_drafts (
    owner_id TEXT NOT NULL,
    field TEXT NOT NULL CHECK (field IN ('text', 'attachments')),
    value TEXT NOT NULL,
    PRIMARY KEY (owner_id, field)
  );
  -- In place of a foreign key: the owner "__new__" has no task.
  CREATE TRIGGER IF NOT EXISTS delete_conversation_composer_draft AFTER DELETE ON conversations
  BEGIN DELETE FROM composer_drafts WHERE owner_id = old.id; END;

  CREATE TABLE IF NOT EXISTS user_message_content (
    message_id TEXT PRIMARY KEY REFERENCES messages (id) ON DELETE CASCADE,
    content_json TEXT NOT NULL
  );
`;

export const composerDrafts: Migration = {
  version: 34,
  description: 'UX-16: durable task composer fields',
  up: (db) => db.exec(COMPOSER_SCHEMA_SQL),
};
