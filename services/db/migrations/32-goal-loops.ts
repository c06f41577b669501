/*
 * Links goals and automations in both directions and gives both tables the same three loop limits.
 * The columns are added before the indexes that name them.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

export const goalLoops: Migration = {
  version: 32,
  description: 'GA-4 — persistent goal ownership and automation loop bridge ceilings',
  up(db) {
    safeAddColumn(db, 'goals', 'loop_id TEXT');
    safeAddColumn(db, 'goals', 'loop_max_iterations INTEGER');
    safeAddColumn(db, 'goals', 'loop_max_wallclock_ms INTEGER');
    safeAddColumn(db, 'goals', 'loop_token_budget INTEGER');
    safeAddColumn(db, 'automations', 'goal_id TEXT');
    safeAddColumn(db, 'automations', 'goal_conversation_id TEXT');
    safeAddColumn(db, 'automations', 'loop_max_iterations INTEGER');
    safeAddColumn(db, 'automations', 'loop_max_wallclock_ms INTEGER');
    safeAddColumn(db, 'automations', 'loop_token_budget INTEGER');
    // The unique index lets a loop belong to one goal at most, while any number of goals may have
    // no loop. Both indexes leave out rows without a link.
    db.exec(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_goals_loop_owner ON goals (loop_id) WHERE loop_id IS NOT NULL;
      CREATE INDEX IF NOT EXISTS idx_automations_goal
        ON automations (goal_conversation_id, goal_id) WHERE goal_id IS NOT NULL;
    `);
  },
};
