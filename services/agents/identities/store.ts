/*
 * Keeps agent identities in a table, or in memory while the database cannot be opened. Each
 * exported function asks `memory.db()` anew and takes one of two branches, which have to agree on
 * starting values, order and the handling of null. The tool lists are JSON text in the table and
 * arrays everywhere else, so they are converted on the way in and out.
 */
import type { AgentIdentity } from '#bridge';
import { listOf, parseJson } from '#services/base';
import { memoryFallback } from '../memory-fallback';

/**
 * The omitted fields are not the caller's to choose: a new identity is active, has spent nothing
 * and is not revoked.
 */
type CreateIdentityInput = Omit<AgentIdentity, 'status' | 'tokensSpent' | 'wallMsSpent' | 'revokedAt'>;

type ToolLists = 'requestedTools' | 'grantedTools';
type IdentityRow = Omit<AgentIdentity, ToolLists> & Record<ToolLists, string>;

/**
 * The aliases turn column names into the field names of `AgentIdentity`, which lets
 * `rowToIdentity` spread a row. A new field needs its alias here.
 */
const SELECT_SQL = `
  SELECT id, label, agent_type AS agentType, scope_kind AS scopeKind, scope_id AS scopeId,
    requested_tools AS requestedTools, granted_tools AS grantedTools, status, tokens_ceiling AS tokensCeiling,
    wall_ms_ceiling AS wallMsCeiling, tokens_spent AS tokensSpent, wall_ms_spent AS wallMsSpent,
    created_at AS createdAt, revoked_at AS revokedAt
  FROM agent_identities`;

/**
 * `IS` lets a null scope match rows whose `scope_id` is null, where `=` would match none. `rowid`
 * settles the order of identities created in the same millisecond.
 */
const IN_SCOPE_SQL = `${SELECT_SQL} WHERE scope_kind = ? AND scope_id IS ? ORDER BY created_at DESC, rowid DESC`;

/**
 * The spend columns and `revoked_at` are not named, so they take the table's defaults; the memory
 * branch has to spell those values out.
 */
const INSERT_SQL = `
  INSERT INTO agent_identities (id, label, agent_type, scope_kind, scope_id, requested_tools, granted_tools, status,
    tokens_ceiling, wall_ms_ceiling, created_at)
  VALUES (@id, @label, @agentType, @scopeKind, @scopeId, @requestedTools, @grantedTools, 'active',
    @tokensCeiling, @wallMsCeiling, @createdAt)`;

const REVOKE_SQL = "UPDATE agent_identities SET status = 'revoked', revoked_at = ? WHERE id = ?";

/**
 * The sum is made inside the statement, so no total read earlier can overwrite a newer one.
 */
const SPEND_SQL = `
  UPDATE agent_identities SET tokens_spent = tokens_spent + ?, wall_ms_spent = wall_ms_spent + ? WHERE id = ?`;

const memory = memoryFallback<AgentIdentity>('agent-identities');

export function createIdentity(input: CreateIdentityInput): void {
  const requestedTools = JSON.stringify(input.requestedTools);
  const grantedTools = JSON.stringify(input.grantedTools);
  const db = memory.db();
  // The JSON texts come after the spread and replace the arrays, which SQLite cannot bind.
  if (db) db.prepare(INSERT_SQL).run({ ...input, requestedTools, grantedTools });
  else memory.add({ ...input, status: 'active', tokensSpent: 0, wallMsSpent: 0, revokedAt: null });
}

/**
 * An unknown id changes nothing. The present status is not looked at, so revoking again moves
 * `revokedAt`.
 */
export function revokeIdentity(id: string, revokedAt: number): void {
  const db = memory.db();
  if (db) db.prepare(REVOKE_SQL).run(revokedAt, id);
  else memory.update(id, () => ({ status: 'revoked', revokedAt }));
}

/** Looks at neither status nor ceilings. */
export function accumulateSpend(id: string, tokens: number, wallMs: number): void {
  // Amounts are rounded and negative ones count as 0, so a total cannot fall: 2.6 adds 3 and -4
  // adds 0.
  const addedTokens = Math.max(0, Math.round(tokens));
  const addedMs = Math.max(0, Math.round(wallMs));
  const db = memory.db();
  if (db) db.prepare(SPEND_SQL).run(addedTokens, addedMs, id);
  else {
    memory.update(id, ({ tokensSpent, wallMsSpent }) => ({
      tokensSpent: tokensSpent + addedTokens,
      wallMsSpent: wallMsSpent + addedMs,
    }));
  }
}

export function getIdentity(id: string): AgentIdentity | null {
  const db = memory.db();
  if (!db) return memory.get(id);
  const row = db.prepare<[string], IdentityRow>(`${SELECT_SQL} WHERE id = ?`).get(id);
  return row ? rowToIdentity(row) : null;
}

/** Newest first. A null `scopeId` asks for the identities that have none. */
export function listIdentitiesByScope(scopeKind: AgentIdentity['scopeKind'], scopeId: string | null): AgentIdentity[] {
  const db = memory.db();
  if (db) return db.prepare<unknown[], IdentityRow>(IN_SCOPE_SQL).all(scopeKind, scopeId).map(rowToIdentity);
  // `list` already gives the last added first, and `===` matches a null scope just as `IS` does in
  // the query.
  return memory.list().filter((identity) => identity.scopeKind === scopeKind && identity.scopeId === scopeId);
}

function rowToIdentity(row: IdentityRow): AgentIdentity {
  return { ...row, requestedTools: parseTools(row.requestedTools), grantedTools: parseTools(row.grantedTools) };
}

function parseTools(json: string): string[] {
  // Entries that are not strings are dropped, so '["a", 1]' gives ['a'].
  return listOf(parseJson(json)).filter((name) => typeof name === 'string');
}
