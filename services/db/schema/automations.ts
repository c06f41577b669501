/**
 * Defines the tables for cron automations and for single wakeups of a conversation. The index on
 * `status, fire_at` finds pending wakeups that are due without a scan. `conversation_id` is no
 * foreign key, so wakeups outlive a deleted conversation.
 */
export const AUTOMATIONS_SQL = `
  CREATE TABLE IF NOT EXISTS automations (
    id TEXT PRIMARY KEY,
    label TEXT NOT NULL,
    cron TEXT NOT NULL,
    prompt TEXT NOT NULL,
    model TEXT,
    enabled INTEGER NOT NULL DEFAULT 1,
    created_at INTEGER NOT NULL,
    last_run_at INTEGER,
    last_result TEXT
  );

  CREATE TABLE IF NOT EXISTS loop_wakeups (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL,
    fire_at INTEGER NOT NULL,
    prompt TEXT NOT NULL,
    reason TEXT,
    status TEXT NOT NULL CHECK (status IN ('pending', 'fired', 'cancelled', 'error')),
    created_at INTEGER NOT NULL,
    fired_at INTEGER,
    error TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_loop_wakeups_due ON loop_wakeups (status, fire_at);
  CREATE INDEX IF NOT EXISTS idx_loop_wakeups_conversation ON loop_wakeups (conversation_id, fire_at DESC);
`;
