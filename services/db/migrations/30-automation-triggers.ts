/*
 * Gives automations typed triggers and retry state, and creates a table that records their runs.
 * The columns come first, then the runs table, and last an update that turns each untouched cron
 * expression into a trigger configuration.
 */
import { safeAddColumn } from '../add-column';
import type { Migration } from './migration';

/**
 * The UNIQUE rule lets a trigger key be recorded again only under another attempt number, so a
 * second row for attempt 1 is rejected. A run may be 'manual', which the trigger_kind of an
 * automation does not allow.
 */
const AUTOMATION_RUN_SCHEMA_SQL = `
  CREATE TABLE IF NOT EXISTS automation_runs (
    id TEXT PRIMARY KEY,
    automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
    trigger_key TEXT NOT NULL,
    trigger_kind TEXT NOT NULL CHECK (trigger_kind IN ('one_shot', 'schedule', 'event', 'monitor', 'manual')),
    scheduled_at INTEGER,
    started_at INTEGER NOT NULL,
    finished_at INTEGER,
    attempt INTEGER NOT NULL CHECK (attempt >= 1),
    status TEXT NOT NULL CHECK (status IN ('running', 'completed', 'failed', 'interrupted')),
    result TEXT,
    error TEXT,
    UNIQUE (automation_id, trigger_key, attempt)
  );
  CREATE INDEX IF NOT EXISTS idx_automation_runs_automation_started ON automation_runs (automation_id, started_at DESC);
  CREATE INDEX IF NOT EXISTS idx_automation_runs_status ON automation_runs (status, started_at);
`;

/**
 * Only rows without a configuration match, so a second run changes nothing and a configuration set
 * later is kept.
 */
const TRIGGERS_FROM_CRON_SQL = `
  UPDATE automations SET
    trigger_kind = 'schedule',
    trigger_config_json = json_object('kind', 'schedule', 'cron', cron, 'maxAttempts', 3, 'retryDelaySeconds', 60)
  WHERE trigger_config_json = '{}' OR trigger_config_json IS NULL
`;

export const automationTriggers: Migration = {
  version: 30,
  description: 'GA-2 — typed automation triggers and durable run deduplication',
  up(db) {
    safeAddColumn(
      db,
      'automations',
      `trigger_kind TEXT NOT NULL DEFAULT 'schedule'
        CHECK (trigger_kind IN ('one_shot', 'schedule', 'event', 'monitor'))`,
    );
    // The default '{}' marks the rows that TRIGGERS_FROM_CRON_SQL has still to fill.
    safeAddColumn(db, 'automations', "trigger_config_json TEXT NOT NULL DEFAULT '{}'");
    safeAddColumn(db, 'automations', 'next_run_at INTEGER');
    safeAddColumn(db, 'automations', 'last_trigger_key TEXT');
    safeAddColumn(db, 'automations', 'retry_attempt INTEGER NOT NULL DEFAULT 0');
    safeAddColumn(db, 'automations', 'retry_at INTEGER');
    safeAddColumn(db, 'automations', 'disabled_reason TEXT');
    db.exec(AUTOMATION_RUN_SCHEMA_SQL);
    db.exec(TRIGGERS_FROM_CRON_SQL);
  },
};
