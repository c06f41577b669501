/*
 * Checks which rows the retention sweep deletes, by age and by status, against a real database.
 * Each test inserts rows, runs the sweep with a fixed `NOW` and reads back what is left.
 */
import { expect, test } from 'vitest';
import { updateSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { DAY_MS } from './backups/folder';
import { getDb } from './connection';
import { runRetentionSweep } from './retention';

useDatabase();

/**
 * Late enough that a row 91 days old still has a positive timestamp, that of day 9.
 */
const NOW = 100 * DAY_MS;
const column = (sql: string) => getDb().prepare(sql).pluck().all();

// Undefined, -1 and '1' are no valid retention and fall back to 90 days. The row exactly 90 days
// old stays because the sweep compares with `<`; 0 switches the sweep off, so even day 91 stays.
test.each([
  [undefined, [90, 1, 0.5]],
  [-1, [90, 1, 0.5]],
  ['1', [90, 1, 0.5]],
  [0.5, [0.5]],
  [0, [91, 90, 1, 0.5]],
])('a retention of %j keeps the rows that are %j days old', (auditRetentionDays, kept) => {
  updateSettings(() => ({ auditRetentionDays }));
  const insert = getDb().prepare("INSERT INTO snip_command_log VALUES (NULL, ?, 'ls', 'ls', 1, NULL, NULL)");
  for (const days of [91, 90, 1, 0.5]) insert.run(NOW - days * DAY_MS);
  runRetentionSweep(NOW);
  expect(column('SELECT ts FROM snip_command_log ORDER BY ts')).toEqual(kept.map((days) => NOW - days * DAY_MS));
});

test('what still waits or runs is kept however old, and a missing table is skipped', () => {
  // Each JSON value serves as both id and status, so the ids left over show which statuses
  // survive. The running loop has no `finished_at`, and a comparison with NULL is never true in
  // SQL.
  getDb().exec(`
    INSERT INTO loop_wakeups (id, conversation_id, fire_at, prompt, status, created_at)
      SELECT value, 'c', 1, 'p', value, 1 FROM json_each('["pending", "fired", "cancelled", "error"]');
    INSERT INTO loop_runs (id, loop_id, iteration, started_at, finished_at, status, created_at)
      VALUES ('running', 'l', 1, 1, NULL, 'running', 1), ('done', 'l', 2, 1, 2, 'done', 1);
    INSERT INTO agent_identities (id, label, agent_type, scope_kind, status, created_at)
      SELECT value, 'a', 'a', 'loop', value, 1 FROM json_each('["pending", "active", "revoked"]');
    DROP TABLE snip_events`);
  // `snip_events` was dropped, so it has no entry, and the sweep goes on with the tables after it.
  expect(runRetentionSweep(NOW).map(({ table, deleted }) => `${table} ${deleted}`)).toEqual([
    ...['events 0', 'tool_calls 0', 'snip_command_log 0'],
    ...['loop_wakeups 3', 'loop_runs 1', 'agent_identities 1'],
  ]);
  const left = (table: string) => column(`SELECT id FROM ${table} ORDER BY id`);
  expect(['loop_wakeups', 'loop_runs', 'agent_identities'].map(left)).toEqual([
    ['pending'],
    ['running'],
    ['active', 'pending'],
  ]);
});
