/*
 * Creates a table of tool names per conversation, whose composite primary key lets each pair occur
 * only once.
 */
import type { Migration } from './migration';

const TOOL_UNLOCK_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS conversation_tool_unlocks (
    conversation_id TEXT NOT NULL,
    tool_name TEXT NOT NULL,
    PRIMARY KEY (conversation_id, tool_name)
  );
`;

export const toolUnlocks: Migration = {
  version: 33,
  description: 'Audit Closure AC-19 — persist tool_search unlocks per conversation',
  up: (db) => db.exec(TOOL_UNLOCK_SCHEMA_SQL),
};
