/*
 * Creates three tables for loops: the loop with its limits and counters, its backlog of tasks, and
 * a row for each iteration run. They are joined by loop_id and, from a run to its task, by
 * backlog_id.
 */
import type { Migration } from './migration';

/**
 * Neither id is a foreign key, so deleting a loop leaves its backlog and runs behind unless they
 * are deleted too. Units differ: interval_seconds counts seconds, max_wallclock_ms and active_ms
 * milliseconds, so one minute is 60 in the first and 60000 in the others. idx_loops_due serves a
 * search by status and then by next_fire_at up to now; idx_loop_backlog_next finds the lowest
 * position with a given status. Positions are not unique.
 */
const LOOP_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS loops (
    id TEXT PRIMARY KEY,
    conversation_id TEXT NOT NULL,
    mode TEXT NOT NULL CHECK (mode IN ('interval', 'self_paced', 'autonomous')),
    status TEXT NOT NULL CHECK (status IN ('running', 'paused', 'stopped', 'done', 'error')),
    instruction TEXT,
    model TEXT,
    interval_seconds INTEGER,
    max_iterations INTEGER,
    max_wallclock_ms INTEGER,
    token_budget INTEGER,
    iteration INTEGER NOT NULL DEFAULT 0,
    tokens_used INTEGER NOT NULL DEFAULT 0,
    active_ms INTEGER NOT NULL DEFAULT 0,
    started_at INTEGER,
    last_iteration_at INTEGER,
    next_fire_at INTEGER,
    stop_reason TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_loops_due ON loops (status, next_fire_at);

  CREATE TABLE IF NOT EXISTS loop_backlog (
    id TEXT PRIMARY KEY,
    loop_id TEXT NOT NULL,
    position INTEGER NOT NULL,
    task TEXT NOT NULL,
    status TEXT NOT NULL CHECK (status IN ('pending', 'in_progress', 'done', 'skipped', 'error')),
    result TEXT,
    created_at INTEGER NOT NULL,
    started_at INTEGER,
    finished_at INTEGER
  );
  CREATE INDEX IF NOT EXISTS idx_loop_backlog_next ON loop_backlog (loop_id, status, position);

  CREATE TABLE IF NOT EXISTS loop_runs (
    id TEXT PRIMARY KEY,
    loop_id TEXT NOT NULL,
    iteration INTEGER NOT NULL,
    backlog_id TEXT,
    started_at INTEGER NOT NULL,
    finished_at INTEGER,
    status TEXT NOT NULL CHECK (status IN ('running', 'done', 'error', 'timeout')),
    tokens_used INTEGER,
    created_at INTEGER NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_loop_runs_loop ON loop_runs (loop_id, iteration);
`;

export const loops: Migration = {
  version: 17,
  description:
    'Loop Phase LP-2 — loops entity, loop_backlog queue, loop_runs audit (recurring autonomous loops; off by ' +
    'default via loopsEnabled)',
  up: (db) => db.exec(LOOP_SCHEMA_SQL),
};
