/*
 * Creates the table of agent identities, each with its scope, tools and budget, and links agent
 * runs to it by a new column.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

/**
 * Requested and granted tools are separate lists, both empty by default, and a new identity is
 * 'pending', so a grant has to be written explicitly. The schema does not compare what is spent
 * with the ceilings; that is left to the code that adds to it.
 */
const AGENT_IDENTITY_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS agent_identities (
    id TEXT PRIMARY KEY,
    label TEXT NOT NULL,
    agent_type TEXT NOT NULL,
    scope_kind TEXT NOT NULL CHECK (scope_kind IN ('conversation', 'loop', 'workflow', 'outcome')),
    scope_id TEXT,
    requested_tools TEXT NOT NULL DEFAULT '[]',
    granted_tools TEXT NOT NULL DEFAULT '[]',
    status TEXT NOT NULL DEFAULT 'pending' CHECK (status IN ('pending', 'active', 'revoked')),
    tokens_ceiling INTEGER NOT NULL DEFAULT 0,
    wall_ms_ceiling INTEGER NOT NULL DEFAULT 0,
    tokens_spent INTEGER NOT NULL DEFAULT 0,
    wall_ms_spent INTEGER NOT NULL DEFAULT 0,
    created_at INTEGER NOT NULL,
    revoked_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_agent_identities_scope ON agent_identities (scope_kind, scope_id, created_at DESC);
  CREATE INDEX IF NOT EXISTS idx_agent_identities_status ON agent_identities (status, created_at DESC);
`;

export const agentIdentities: Migration = {
  version: 19,
  description:
    'Agentic Orchestration AO-2 — agent_identities ledger + agent_runs.identity_id (per-agent identity with ' +
    'approve/refuse tool grants and budget; off by default via orchestrationEnabled). Additive only — historical ' +
    'agent_runs stay readable.',
  up(db) {
    db.exec(AGENT_IDENTITY_SCHEMA_SQL);
    // Nullable and without a default, so runs from before this version stay as they are, with no
    // identity.
    safeAddColumn(db, 'agent_runs', 'identity_id TEXT');
  },
};
