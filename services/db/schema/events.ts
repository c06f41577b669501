/** Without checks, so that a new event type, severity or actor kind needs no migration. */
export const EVENTS_SQL = `
  CREATE TABLE IF NOT EXISTS events (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    severity TEXT NOT NULL DEFAULT 'info',
    conversation_id TEXT,
    project_id TEXT,
    workspace_path TEXT,
    automation_id TEXT,
    tool_call_id TEXT,
    parent_event_id TEXT,
    correlation_id TEXT,
    actor_kind TEXT NOT NULL,
    actor_id TEXT,
    entity_kind TEXT,
    entity_id TEXT,
    payload_json TEXT NOT NULL,
    redaction TEXT NOT NULL DEFAULT 'metadata'
  );
  CREATE INDEX IF NOT EXISTS idx_events_recent ON events (created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_events_conversation ON events (conversation_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_events_project ON events (project_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_events_workspace ON events (workspace_path, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_events_correlation ON events (correlation_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_events_type ON events (type, created_at DESC);
`;
