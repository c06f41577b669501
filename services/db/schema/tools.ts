/**
 * Holds the schema for hooks, the log of tool calls and permission policies as one SQL text. Every
 * statement says IF NOT EXISTS, so running it again changes nothing, but an edited column or CHECK
 * never reaches a table that exists already. The CHECK lists bound the words a row may hold: a
 * tool call with a status outside the six fails to insert. No unique constraint covers scope and
 * subject, so two policies on one subject can stand side by side.
 */
export const TOOLS_SQL = `
  CREATE TABLE IF NOT EXISTS hooks (
    id TEXT PRIMARY KEY,
    event TEXT NOT NULL,
    label TEXT NOT NULL,
    command TEXT NOT NULL,
    enabled INTEGER NOT NULL DEFAULT 1,
    created_at INTEGER NOT NULL
  );

  CREATE TABLE IF NOT EXISTS tool_calls (
    id TEXT PRIMARY KEY,
    tool_id TEXT NOT NULL,
    name TEXT NOT NULL,
    conversation_id TEXT,
    args_json TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('pending', 'approved', 'denied', 'running', 'done', 'error')),
    result_preview TEXT,
    error TEXT,
    started_at INTEGER NOT NULL,
    finished_at INTEGER,
    duration_ms INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_tool_calls_recent ON tool_calls (started_at DESC);
  CREATE INDEX IF NOT EXISTS idx_tool_calls_conversation ON tool_calls (conversation_id, started_at DESC);

  CREATE TABLE IF NOT EXISTS permission_policies (
    id TEXT PRIMARY KEY,
    scope TEXT NOT NULL CHECK (scope IN ('conversation', 'workspace', 'global')),
    subject_kind TEXT NOT NULL CHECK (subject_kind IN ('tool', 'risk')),
    subject TEXT NOT NULL,
    decision TEXT NOT NULL CHECK (decision IN ('allow', 'deny')),
    conversation_id TEXT,
    workspace_path TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_permission_policies_scope ON permission_policies (scope, subject_kind, subject);
  CREATE INDEX IF NOT EXISTS idx_permission_policies_conv ON permission_policies (conversation_id);
  CREATE INDEX IF NOT EXISTS idx_permission_policies_workspace ON permission_policies (workspace_path);
`;
