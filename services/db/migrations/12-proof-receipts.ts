/*
 * Creates the tables for proof receipts and their output artifacts, then puts triggers on both
 * that refuse changes to written rows. A row therefore has to be complete when it is inserted: a
 * receipt goes in once its command has finished, with its end time, duration and hashes.
 */
import type { Db } from '../sqlite';
import type { Migration } from './migration';

/**
 * The conversation, contract and tool call ids are plain text without foreign keys. A cascade or
 * SET NULL from another table would have to delete or update receipts, and the triggers would
 * abort it. An artifact does reference its receipt, so the receipt must be inserted first where
 * foreign keys are enforced. exit_code may be NULL, for a run that has none.
 */
const PROOF_RECEIPT_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS proof_receipts (
    id TEXT PRIMARY KEY,
    kind TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('passed', 'failed', 'skipped')),
    conversation_id TEXT,
    correlation_id TEXT,
    contract_id TEXT,
    tool_call_id TEXT,
    workspace_path TEXT NOT NULL,
    cwd TEXT NOT NULL,
    git_head TEXT,
    git_dirty INTEGER NOT NULL DEFAULT 0,
    diff_hash TEXT,
    command TEXT NOT NULL,
    command_hash TEXT NOT NULL,
    started_at INTEGER NOT NULL,
    finished_at INTEGER NOT NULL,
    duration_ms INTEGER NOT NULL,
    exit_code INTEGER,
    timed_out INTEGER NOT NULL DEFAULT 0,
    stdout_hash TEXT NOT NULL,
    stderr_hash TEXT NOT NULL,
    stdout_preview TEXT NOT NULL DEFAULT '',
    stderr_preview TEXT NOT NULL DEFAULT '',
    stdout_truncated INTEGER NOT NULL DEFAULT 0,
    stderr_truncated INTEGER NOT NULL DEFAULT 0,
    stdout_bytes INTEGER NOT NULL DEFAULT 0,
    stderr_bytes INTEGER NOT NULL DEFAULT 0,
    parsed_metrics_json TEXT NOT NULL DEFAULT '{}',
    created_by TEXT NOT NULL CHECK (created_by IN ('agent', 'system', 'user', 'ci')),
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_proof_receipts_conversation ON proof_receipts (conversation_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_proof_receipts_correlation ON proof_receipts (correlation_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_proof_receipts_contract ON proof_receipts (contract_id, status, finished_at DESC);
  CREATE INDEX IF NOT EXISTS idx_proof_receipts_workspace ON proof_receipts (workspace_path, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_proof_receipts_tool_call ON proof_receipts (tool_call_id);

  CREATE TABLE IF NOT EXISTS proof_receipt_artifacts (
    id TEXT PRIMARY KEY,
    receipt_id TEXT NOT NULL REFERENCES proof_receipts (id) ON DELETE CASCADE,
    stream TEXT NOT NULL CHECK (stream IN ('stdout', 'stderr')),
    byte_count INTEGER NOT NULL,
    hash TEXT NOT NULL,
    content_preview TEXT NOT NULL,
    content_truncated INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_proof_receipt_artifacts_receipt ON proof_receipt_artifacts (receipt_id);
`;

export const proofReceipts: Migration = {
  version: 12,
  description: 'Mechanical proof M1 receipt and artifact tables',
  up(db) {
    db.exec(PROOF_RECEIPT_SCHEMA_SQL);
    // The tables must exist by now, as SQLite refuses a trigger on a missing one.
    makeAppendOnly(db, 'proof_receipts');
    makeAppendOnly(db, 'proof_receipt_artifacts');
  },
};

/**
 * The table name goes into the SQL as text, because an identifier cannot be a bound parameter;
 * pass constants only. For 'proof_receipts' this makes proof_receipts_no_update and
 * proof_receipts_no_delete. A later migration that rewrites rows has to drop these triggers first
 * and create them again.
 */
function makeAppendOnly(db: Db, table: string): void {
  // ABORT undoes the refused statement but leaves the transaction around it open.
  const refuse = `BEGIN SELECT RAISE(ABORT, '${table} are append-only'); END`;
  db.exec(`
    CREATE TRIGGER IF NOT EXISTS ${table}_no_update BEFORE UPDATE ON ${table} ${refuse};
    CREATE TRIGGER IF NOT EXISTS ${table}_no_delete BEFORE DELETE ON ${table} ${refuse};
  `);
}
