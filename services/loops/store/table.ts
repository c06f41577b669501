// The tables of this domain mirror their records: the field `nextFireAt` is the column `next_fire_at`.

import { columnOf, getDb } from '#services/db';

interface TaskFilter {
  conversationId?: string;
  status?: string | string[];
  limit?: number;
}

export function table<Row extends { id: string }>(name: string, fields: (keyof Row & string)[]) {
  const selection = fields.map((field) => `${columnOf(field)} AS ${field}`);
  const run = (sql: string, values: unknown[]) => getDb().prepare(sql).run(values).changes;

  /** `clause` is whatever follows the table's name. */
  function select(clause: string, ...values: unknown[]): Row[] {
    return getDb()
      .prepare(`SELECT ${selection} FROM ${name} ${clause}`)
      .all(...values) as Row[];
  }

  function get(id: string): Row | null {
    return select('WHERE id = ?', id)[0] ?? null;
  }

  /** For a table whose rows belong to a task. An empty list of statuses matches nothing. */
  function filter({ conversationId, status, limit }: TaskFilter, order: string): Row[] {
    return select(
      `WHERE (@task IS NULL OR conversation_id = @task)
         AND (@statuses IS NULL OR status IN (SELECT value FROM json_each(@statuses)))
       ORDER BY ${order} LIMIT @limit`,
      {
        task: conversationId || null,
        statuses: status ? JSON.stringify([status].flat()) : null,
        limit: clampLimit(limit, 100, 500),
      },
    );
  }

  /** Answers the row as it is stored. What is left out takes its column's default. */
  function insert(row: Partial<Row> & { id: string }): Row {
    const named = fields.filter((field) => field in row);
    const values = named.map((field) => row[field] ?? null);
    const sql = `INSERT INTO ${name} (${named.map(columnOf)}) VALUES (${named.map(() => '?')}) RETURNING ${selection}`;
    return getDb().prepare(sql).all(values)[0] as Row;
  }

  /** A field that the patch names is written, as NULL when it is undefined. Null when there is no such row. */
  function update(id: string, patch: Partial<Row>): Row | null {
    const named = fields.filter((field) => field in patch);
    const values = named.map((field) => patch[field] ?? null);
    const assignments = named.map((field) => `${columnOf(field)} = ?`);
    if (named.length > 0) run(`UPDATE ${name} SET ${assignments} WHERE id = ?`, [...values, id]);
    return get(id);
  }

  /** Whether the row existed. */
  function remove(id: string): boolean {
    return run(`DELETE FROM ${name} WHERE id = ?`, [id]) > 0;
  }

  return { select, get, filter, insert, update, remove };
}

export function clampLimit(limit: number | undefined, fallback: number, most: number): number {
  return typeof limit === 'number' ? Math.min(most, Math.max(1, Math.floor(limit))) : fallback;
}
