// The stored turns. The database admits one running turn per task, and a settled row never changes again.

import type { SettledStatus, Turn } from '#bridge';
import { getDb, prepared } from '#services/db';

/**
 * What the creator of a turn supplies. The status and the other two timestamps are set by the
 * insert.
 */
type NewTurn = Pick<Turn, 'id' | 'conversationId' | 'kind' | 'correlationId' | 'startedAt'>;

/**
 * Ends inside the WHERE clause, so that a caller's text can go on with either AND or ORDER BY. The
 * aliases give the columns the property names of `Turn`.
 */
const SELECT_SQL = `
  SELECT id, conversation_id AS conversationId, kind, status, correlation_id AS correlationId,
    active_agent_run_id AS activeAgentRunId, started_at AS startedAt, completed_at AS completedAt,
    recovery_reason AS recoveryReason, created_at AS createdAt, updated_at AS updatedAt
  FROM conversation_turns WHERE conversation_id = ?`;

const INSERT_SQL = `
  INSERT INTO conversation_turns (id, conversation_id, kind, status, correlation_id, started_at, created_at, updated_at)
  VALUES (@id, @conversationId, @kind, 'running', @correlationId, @startedAt, @startedAt, @startedAt)`;

/**
 * The status condition makes a second settlement match no row, so the first status and its time
 * stay.
 */
const SETTLE_SQL = `
  UPDATE conversation_turns SET status = @status, completed_at = @completedAt, updated_at = @completedAt
  WHERE id = @id AND status = 'running'`;

export function createTurn(turn: NewTurn): void {
  getDb().prepare(INSERT_SQL).run(turn);
}

/**
 * Does not tell the caller whether a row was changed.
 */
export function settleTurn(id: string, status: SettledStatus, completedAt: number): void {
  getDb().prepare(SETTLE_SQL).run({ id, status, completedAt });
}

export function getActiveTurn(conversationId: string): Turn | null {
  return selectTurns(conversationId, "AND status = 'running'")[0] ?? null;
}

export function getLatestTurn(conversationId: string): Turn | null {
  // `rowid` breaks a tie between turns that started in the same millisecond: the one inserted
  // later wins. `listTurns` breaks ties the same way, so its last entry is this turn.
  return selectTurns(conversationId, 'ORDER BY started_at DESC, rowid DESC LIMIT 1')[0] ?? null;
}

/** Oldest first. */
export function listTurns(conversationId: string): Turn[] {
  return selectTurns(conversationId, 'ORDER BY started_at, rowid');
}

/**
 * `clauses` becomes part of the SQL text and must be a constant, as it is in the callers here.
 * Values belong in bound parameters, like the conversation id.
 */
function selectTurns(conversationId: string, clauses: string): Turn[] {
  return prepared<[string], Turn>(getDb(), `${SELECT_SQL} ${clauses}`).all(conversationId);
}
