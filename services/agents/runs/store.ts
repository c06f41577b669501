// One row for every sub-agent that was started. The store neither starts nor stops them, and tells nobody.

import type { AgentRun, AgentRunFilter, AgentRunOutput, AgentRunStatus } from '#bridge';
import { asPositiveInt } from '#services/base';
import { getDb, prepared } from '#services/db';
import { listLiveWork } from '../live-work';
import { memoryFallback } from '../memory-fallback';

export type InsertRunInput = Pick<AgentRun, 'id' | 'agentType' | 'label' | 'startedAt'> &
  Partial<Pick<AgentRun, 'parentConvId' | 'parentRunId' | 'background' | 'worktreePath'>> & {
    /**
     * Goes into the database row only: a run in memory leaves it out, and SELECT_SQL does not read
     * it back.
     */
    identityId?: string | null;
  };

export interface FinishRunInput
  extends Partial<Pick<AgentRun, 'resultText' | 'error' | 'worktreePath' | 'tokensEst' | 'toolCalls'>> {
  id: string;
  status: Exclude<AgentRunStatus, 'running'>;
  finishedAt: number;
}

/**
 * SQLite has no boolean type, so the flag is stored as 0 or 1 and turned back by rowToRun.
 */
type AgentRunRow = Omit<AgentRun, 'background'> & { background: number };

/**
 * RECOVER_SQL writes this text and FINISH_SQL compares against it, so a changed wording would no
 * longer match rows stored before. It is placed between single quotes in the SQL and must not
 * contain one.
 */
const RESTART_ERROR = 'aborted: application restarted';

const SELECT_SQL = `
  SELECT id, parent_conv_id AS parentConvId, parent_run_id AS parentRunId, agent_type AS agentType, label, status,
    started_at AS startedAt, finished_at AS finishedAt, result_text AS resultText, error,
    worktree_path AS worktreePath, background, tokens_est AS tokensEst, tool_calls AS toolCalls
  FROM agent_runs`;

const INSERT_SQL = `
  INSERT INTO agent_runs (id, parent_conv_id, parent_run_id, agent_type, label, status, started_at, worktree_path,
    background, identity_id)
  VALUES (@id, @parentConvId, @parentRunId, @agentType, @label, 'running', @startedAt, @worktreePath,
    @background, @identityId)`;

// A start of the program takes the runs of a headless process for orphans. Their real end removes that error.
const FINISH_SQL = `
  UPDATE agent_runs SET status = @status, finished_at = @finishedAt, result_text = coalesce(@resultText, result_text),
    error = coalesce(@error, nullif(error, '${RESTART_ERROR}')), worktree_path = coalesce(@worktreePath, worktree_path),
    tokens_est = coalesce(@tokensEst, tokens_est), tool_calls = coalesce(@toolCalls, tool_calls)
  WHERE id = @id`;

/**
 * Takes the finish time, then a JSON array of ids to spare. With an empty array the subquery has
 * no rows, so every running run is ended.
 */
const RECOVER_SQL = `
  UPDATE agent_runs SET status = 'aborted', finished_at = ?, error = '${RESTART_ERROR}'
  WHERE status = 'running' AND id NOT IN (SELECT value FROM json_each(?))`;

/**
 * Each key is both a filter field and the name of its SQL parameter. The column names go into the
 * SQL text as they are, so they must stay constants.
 */
const FILTER_COLUMNS = { parentConvId: 'parent_conv_id', parentRunId: 'parent_run_id', background: 'background' };
const FILTER_FIELDS = Object.keys(FILTER_COLUMNS) as (keyof typeof FILTER_COLUMNS)[];

/**
 * A run in memory needs all its fields from the start, whereas the INSERT does not name these
 * columns.
 */
const UNFINISHED = { finishedAt: null, resultText: null, error: null, tokensEst: 0, toolCalls: 0 };

const memory = memoryFallback<AgentRun>('agent-runs');

export function insertRun(input: InsertRunInput): void {
  const { id, agentType, label, startedAt, background = false, identityId = null } = input;
  const { parentConvId = null, parentRunId = null, worktreePath = null } = input;
  const run = { id, parentConvId, parentRunId, agentType, label, startedAt, worktreePath, background };
  const db = memory.db();
  if (db) prepared(db, INSERT_SQL).run({ ...run, background: Number(background), identityId });
  else memory.add({ ...run, ...UNFINISHED, status: 'running' });
}

/** Whatever the run's status is. What the input leaves out, or gives as null, stays as stored. */
export function finishRun(input: FinishRunInput): void {
  // Dropping null and undefined keeps a merge in memory from wiping stored values. Zero and the
  // empty string count as given and do overwrite.
  const given = Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined && value !== null));
  // FINISH_SQL names all these parameters, so each needs a value; null makes its coalesce keep the
  // stored column.
  const kept = { resultText: null, error: null, worktreePath: null, tokensEst: null, toolCalls: null };
  const db = memory.db();
  if (db) prepared(db, FINISH_SQL).run({ ...kept, ...given });
  else memory.update(input.id, () => given);
}

/** Only the label can change. */
export function updateRun(id: string, { label }: { label?: unknown }): void {
  if (typeof label !== 'string') return;
  const db = memory.db();
  if (db) db.prepare('UPDATE agent_runs SET label = ? WHERE id = ?').run(label, id);
  else memory.update(id, () => ({ label }));
}

export function getRun(id: string): AgentRun | null {
  const db = memory.db();
  if (!db) return memory.get(id);
  const row = db.prepare<[string], AgentRunRow>(`${SELECT_SQL} WHERE id = ?`).get(id);
  return row ? rowToRun(row) : null;
}

export function getRunOutput(id: string): AgentRunOutput | null {
  const run = getRun(id);
  return run && { resultText: run.resultText, error: run.error };
}

/** Newest first. */
export function listRuns(filter: AgentRunFilter = {}): AgentRun[] {
  // Undefined means no condition on status, while an empty list is a condition that no run meets.
  const statuses = filter.status === undefined ? undefined : [filter.status].flat();
  // Null is a real filter value: parentConvId null selects the runs without a conversation, and
  // only undefined leaves the field out.
  const fields = FILTER_FIELDS.filter((field) => filter[field] !== undefined);
  // Without a usable limit this is undefined, which slice takes as "to the end"; the SQL gets -1
  // instead, SQLite's sign for no limit.
  const limit = asPositiveInt(filter.limit);
  const db = memory.db();
  if (!db) {
    return memory
      .list()
      .filter((run) => (statuses?.includes(run.status) ?? true) && fields.every((name) => run[name] === filter[name]))
      .sort((a, b) => b.startedAt - a.startedAt)
      .slice(0, limit);
  }
  // IS also matches null with null, where "=" would never be true; for other values the two agree.
  const conditions = fields.map((field) => `${FILTER_COLUMNS[field]} IS @${field}`);
  if (statuses) conditions.push('status IN (SELECT value FROM json_each(@statuses))');
  // The word "true" keeps the WHERE clause valid when there is no condition. Among equal start
  // times, rowid puts the later insert first.
  const sql = `${SELECT_SQL} WHERE ${conditions.join(' AND ') || 'true'} ORDER BY started_at DESC, rowid DESC LIMIT @limit`;
  // These are spread after the filter, so the numeric background and the checked limit replace the
  // caller's own values.
  const values = { background: filter.background ? 1 : 0, statuses: JSON.stringify(statuses), limit: limit ?? -1 };
  return prepared<[object], AgentRunRow>(db, sql)
    .all({ ...filter, ...values })
    .map(rowToRun);
}

/**
 * Direct children only; stopRun repeats the call for each id it finds to reach deeper levels.
 */
export function listRunningChildRunIds(parentRunId: string): string[] {
  return listRuns({ parentRunId, status: 'running' }).map(({ id }) => id);
}

/** Ends the runs that an earlier process left running. Not for a headless run: the program may be at work beside it. */
export function recoverAgentRuns(): void {
  // Work already entered in this process is spared, so recovery does not end a run that has just
  // begun here.
  const liveIds = listLiveWork().map(({ id }) => id);
  getDb().prepare(RECOVER_SQL).run(Date.now(), JSON.stringify(liveIds));
}

function rowToRun(row: AgentRunRow): AgentRun {
  return { ...row, background: row.background === 1 };
}
