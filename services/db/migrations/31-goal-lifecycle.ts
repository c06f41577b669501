/*
 * Adds a lifecycle, budgets and timestamps to goals, and derives the first lifecycle state from
 * the older status column. The columns must exist before the update and the index that use them.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

/**
 * A goal that is 'done' with updated_at 1000 becomes 'completed' with completed_at 1000, and its
 * other times stay as they were. The IN list must match the CASE branches: a status without a
 * branch would yield null, which lifecycle_status forbids. Converted rows are no longer 'open', so
 * a second run passes them by.
 */
const LIFECYCLE_FROM_STATUS_SQL = `
  UPDATE goals SET
    lifecycle_status =
      CASE status WHEN 'in_progress' THEN 'active' WHEN 'done' THEN 'completed' WHEN 'abandoned' THEN 'aborted' END,
    active_since = iif(status = 'in_progress', updated_at, active_since),
    completed_at = iif(status = 'done', updated_at, completed_at),
    aborted_at = iif(status = 'abandoned', updated_at, aborted_at)
  WHERE lifecycle_status = 'open' AND status IN ('in_progress', 'done', 'abandoned')
`;

export const goalLifecycle: Migration = {
  version: 31,
  description: 'GA-3 — operational goal lifecycle, authority, budgets, and elapsed time',
  up(db) {
    safeAddColumn(
      db,
      'goals',
      `lifecycle_status TEXT NOT NULL DEFAULT 'open'
        CHECK (lifecycle_status IN ('open', 'active', 'paused', 'blocked', 'completed', 'aborted'))`,
    );
    // Existing goals get 'system' as their last actor.
    safeAddColumn(
      db,
      'goals',
      "last_actor TEXT NOT NULL DEFAULT 'system' CHECK (last_actor IN ('user', 'system', 'model'))",
    );
    safeAddColumn(db, 'goals', 'token_budget INTEGER');
    safeAddColumn(db, 'goals', 'token_used INTEGER NOT NULL DEFAULT 0');
    safeAddColumn(db, 'goals', 'time_budget_ms INTEGER');
    safeAddColumn(db, 'goals', 'elapsed_ms INTEGER NOT NULL DEFAULT 0');
    safeAddColumn(db, 'goals', 'active_since INTEGER');
    safeAddColumn(db, 'goals', 'paused_at INTEGER');
    safeAddColumn(db, 'goals', 'completed_at INTEGER');
    safeAddColumn(db, 'goals', 'aborted_at INTEGER');
    safeAddColumn(db, 'goals', 'blocker TEXT');
    safeAddColumn(db, 'goals', 'completion TEXT');
    safeAddColumn(db, 'goals', 'transition_reason TEXT');
    db.exec(LIFECYCLE_FROM_STATUS_SQL);
    db.exec(
      'CREATE INDEX IF NOT EXISTS idx_goals_lifecycle ON goals (conversation_id, lifecycle_status, updated_at DESC)',
    );
  },
};
