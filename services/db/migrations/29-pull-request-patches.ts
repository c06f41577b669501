/*
 * Creates the table of proposed pull request patches, with an index that lists a conversation's
 * patches newest first.
 */
import type { Migration } from './migration';

/**
 * The status has no default, so an insert must name one of the five. Deleting the conversation
 * deletes its patches too.
 */
const PR_PATCH_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS pr_patch_proposals (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    full_name TEXT NOT NULL,
    pr_number INTEGER NOT NULL,
    head_sha TEXT NOT NULL,
    patch TEXT NOT NULL,
    rationale TEXT,
    status TEXT NOT NULL CHECK (status IN ('pending', 'accepted', 'rejected', 'conflict', 'error')),
    result TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_pr_patch_proposals_conversation
    ON pr_patch_proposals (conversation_id, created_at DESC);
`;

export const pullRequestPatches: Migration = {
  version: 29,
  description: 'PR-4 - editable PR patch proposals',
  up: (db) => db.exec(PR_PATCH_SCHEMA_SQL),
};
