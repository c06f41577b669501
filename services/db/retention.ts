import type { Fields } from '#bridge';
import { errorMessage } from '#services/base';
import { readSettings } from '#services/settings';
import { DAY_MS } from './backups/folder';
import { getDb } from './connection';

const DEFAULT_RETENTION_DAYS = 90;

/** The audit tables, each with the rows that may go. What still waits or runs is kept, however old. */
const AGED_ROWS = {
  events: 'created_at < ?',
  tool_calls: 'started_at < ?',
  snip_command_log: 'ts < ?',
  snip_events: 'ts < ?',
  loop_wakeups: "status != 'pending' AND fire_at < ?",
  loop_runs: 'finished_at < ?',
  agent_identities: "status = 'revoked' AND created_at < ?",
};

interface RetentionSweepResult {
  table: string;
  deleted: number;
}

/** A table that cannot be swept has no entry. Throws only when the database cannot be opened. */
export function runRetentionSweep(now = Date.now()): RetentionSweepResult[] {
  const days = resolveRetentionDays(readSettings());
  if (days === 0) return [];
  const db = getDb();
  return Object.entries(AGED_ROWS).flatMap(([table, isAged]) => {
    try {
      return [{ table, deleted: db.prepare(`DELETE FROM ${table} WHERE ${isAged}`).run(now - days * DAY_MS).changes }];
    } catch (error) {
      console.warn(`[retention] ${table} sweep skipped:`, errorMessage(error));
      return [];
    }
  });
}

/** 0 keeps everything. */
function resolveRetentionDays({ auditRetentionDays: days }: Fields): number {
  return typeof days === 'number' && Number.isFinite(days) && days >= 0 ? days : DEFAULT_RETENTION_DAYS;
}
