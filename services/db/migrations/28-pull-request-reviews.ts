/*
 * Creates one table for review findings, which are deleted with their conversation, and one for
 * action receipts, which have no link to conversations.
 */
import type { Migration } from './migration';

/**
 * A finding may lack path and line. The primary key admits one receipt per idempotency_key, and a
 * pending one can be stored early because result_json and completed_at may be null.
 */
const PR_REVIEW_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS pr_review_findings (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    full_name TEXT NOT NULL,
    pr_number INTEGER NOT NULL,
    head_sha TEXT NOT NULL,
    path TEXT,
    line INTEGER,
    body TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('detached', 'attached', 'dismissed')),
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_pr_review_findings_conversation
    ON pr_review_findings (conversation_id, created_at DESC);

  CREATE TABLE IF NOT EXISTS pr_review_action_receipts (
    idempotency_key TEXT PRIMARY KEY,
    target TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('pending', 'done')),
    result_json TEXT,
    created_at INTEGER NOT NULL,
    completed_at INTEGER
  );
`;

export const pullRequestReviews: Migration = {
  version: 28,
  description: 'PR-3 - review findings and idempotency receipts',
  up: (db) => db.exec(PR_REVIEW_SCHEMA_SQL),
};
