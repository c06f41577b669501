import { TOKENIZER } from './full-text';

export const CONVERSATIONS_SQL = `
  CREATE TABLE IF NOT EXISTS conversations (
    id TEXT PRIMARY KEY,
    title TEXT,
    model TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );

  CREATE TABLE IF NOT EXISTS messages (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    role TEXT NOT NULL CHECK (role IN ('user', 'assistant', 'system', 'tool')),
    content TEXT NOT NULL,
    model TEXT,
    tool_call_id TEXT,
    proof_status TEXT,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_messages_conversation ON messages (conversation_id, created_at);
`;

/** Apart from their table, because they cover columns that are added to it afterwards. */
export const CONVERSATION_INDEXES_SQL = `
  CREATE INDEX IF NOT EXISTS idx_conversations_project ON conversations (project_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_conversations_archived ON conversations (archived, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_conversations_pinned ON conversations (pinned_at DESC);
`;

export const CHAPTERS_SQL = `
  CREATE TABLE IF NOT EXISTS chapters (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL REFERENCES conversations (id) ON DELETE CASCADE,
    title TEXT NOT NULL,
    summary TEXT,
    anchor_message_id TEXT NOT NULL,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_chapters_conversation ON chapters (conversation_id, created_at);
  CREATE INDEX IF NOT EXISTS idx_chapters_anchor ON chapters (anchor_message_id);
`;

/** Keeps its own copy of the text and has no triggers. Snippets name `body` by position, so the order is fixed. */
export const SESSION_SEARCH_SQL = `
  CREATE VIRTUAL TABLE IF NOT EXISTS sessions_fts USING fts5(
    source UNINDEXED, conversation_id UNINDEXED, message_id UNINDEXED, title, body, tokenize = '${TOKENIZER}'
  );
`;

/** Reserved: part of the file format, though no store uses it. */
export const STAGE_METRICS_SQL = `
  CREATE TABLE IF NOT EXISTS message_stage_metrics (
    id TEXT PRIMARY KEY,
    message_id TEXT NOT NULL REFERENCES messages (id) ON DELETE CASCADE,
    stage TEXT NOT NULL CHECK (stage IN ('planner', 'coder', 'reviewer', 'single')),
    model TEXT,
    prompt_tokens INTEGER,
    completion_tokens INTEGER,
    duration_ms INTEGER,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_message_stage_metrics_message ON message_stage_metrics (message_id, created_at);
`;
