/**
 * Defines the tables for agent runs and for queued notifications. Deleting a conversation takes
 * its `async_events` along through the cascade, while `agent_runs` has no foreign key and keeps
 * its rows, whose `parent_conv_id` may then name nothing. The `status` check refuses any word
 * outside its list, so a new status needs a migration, not just new code. Most indexes end in a
 * descending time, for reading the newest first.
 */
export const AGENT_RUNS_SQL = `
  CREATE TABLE IF NOT EXISTS agent_runs (
    id TEXT PRIMARY KEY,
    parent_conv_id TEXT,
    parent_run_id TEXT,
    agent_type TEXT NOT NULL,
    label TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('running', 'done', 'error', 'aborted')),
    started_at INTEGER NOT NULL,
    finished_at INTEGER,
    result_text TEXT,
    error TEXT,
    worktree_path TEXT,
    background INTEGER NOT NULL DEFAULT 0
  );
  CREATE INDEX IF NOT EXISTS idx_agent_runs_conv ON agent_runs (parent_conv_id, started_at DESC);
  CREATE INDEX IF NOT EXISTS idx_agent_runs_status ON agent_runs (status, started_at DESC);
  CREATE INDEX IF NOT EXISTS idx_agent_runs_parent_run ON agent_runs (parent_run_id, started_at DESC);
`;

/** Notifications that wait for a task's next turn. */
export const ASYNC_EVENTS_SQL = `
  CREATE TABLE IF NOT EXISTS async_events (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    kind TEXT NOT NULL,
    payload_json TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    delivered_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_async_events_pending ON async_events (conversation_id, delivered_at, created_at);
  CREATE INDEX IF NOT EXISTS idx_async_events_kind ON async_events (kind, created_at DESC);
`;
