/** What the output filters saved, and every command they saw. */
export const OUTPUT_FILTERS_SQL = `
  CREATE TABLE IF NOT EXISTS snip_events (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    ts INTEGER NOT NULL,
    command TEXT NOT NULL,
    filter_name TEXT NOT NULL,
    bytes_before INTEGER NOT NULL,
    bytes_after INTEGER NOT NULL,
    tokens_before INTEGER NOT NULL,
    tokens_after INTEGER NOT NULL,
    duration_ms INTEGER NOT NULL,
    conversation_id TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_snip_events_ts ON snip_events (ts DESC);
  CREATE INDEX IF NOT EXISTS idx_snip_events_filter ON snip_events (filter_name, ts DESC);

  CREATE TABLE IF NOT EXISTS snip_command_log (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    ts INTEGER NOT NULL,
    command TEXT NOT NULL,
    command_head TEXT NOT NULL,
    tokens INTEGER NOT NULL,
    matched_filter TEXT,
    conversation_id TEXT
  );
  CREATE INDEX IF NOT EXISTS idx_snip_command_log_ts ON snip_command_log (ts DESC);
  CREATE INDEX IF NOT EXISTS idx_snip_command_log_head ON snip_command_log (command_head, ts DESC);
`;
