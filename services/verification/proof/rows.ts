// The proof tables name their columns after the fields of their records: in snake case, with "_json" behind a list
// or an object. Names of tables and fields go into the SQL as they are, so they must never come from outside.

import type { Fields } from '#bridge';
import { fieldsOf, parseJson } from '#services/base';
import { columnOf, getDb } from '#services/db';

interface Query {
  /** Each field must have this value, or one of these. An empty text or list demands nothing. */
  where: Record<string, string | string[] | undefined>;
  /** The field that orders the rows, and that the two inclusive bounds apply to. */
  time: string;
  sinceMs?: number;
  untilMs?: number;
  order?: 'asc' | 'desc';
  limit?: number;
}

export function insertRow(table: string, record: object): void {
  const { columns, values } = toCells(record);
  getDb()
    .prepare(`INSERT INTO ${table} (${columns}) VALUES (${placeholders(values)})`)
    .run(values);
}

/** A field that is there but undefined clears its column. */
export function updateRow(table: string, id: string, changes: object): void {
  const { columns, values } = toCells(changes);
  getDb()
    .prepare(`UPDATE ${table} SET (${columns}) = (${placeholders(values)}) WHERE id = ?`)
    .run(values, id);
}

/** Newest first unless asked otherwise. What is NULL is absent; JSON is still text, and flags are still numbers. */
export function selectRows(table: string, { where, time, sinceMs, untilMs, order, limit = -1 }: Query): Fields[] {
  const wanted = Object.entries(where)
    .map(([field, value]) => ({ column: columnOf(field), values: [value || []].flat() }))
    .filter(({ values }) => values.length > 0);
  const conditions = wanted.map(({ column, values }) => `${column} IN (${placeholders(values)})`);
  const direction = order === 'asc' ? 'ASC' : 'DESC';
  // Rows of one millisecond are common; the rowid keeps them in the order they were written.
  const sql = `SELECT * FROM ${table} WHERE ${[...conditions, `${columnOf(time)} BETWEEN ? AND ?`].join(' AND ')}
    ORDER BY ${columnOf(time)} ${direction}, rowid ${direction} LIMIT ?`;
  const values = [...wanted.flatMap(({ values }) => values), sinceMs ?? -Infinity, untilMs ?? Infinity, limit];
  return getDb().prepare<unknown[], Fields>(sql).all(values).map(toFields);
}

/** Empty for everything but the JSON text of an object. */
export function parseObject(json: unknown): Fields {
  return fieldsOf(parseJson(String(json)));
}

function toCells(record: object) {
  const cells = Object.entries(record).map(([field, value]): [string, unknown] => {
    if (value && typeof value === 'object') return [`${columnOf(field)}_json`, JSON.stringify(value)];
    return [columnOf(field), typeof value === 'boolean' ? Number(value) : (value ?? null)];
  });
  return { columns: cells.map(([column]) => column), values: cells.map(([, value]) => value) };
}

function toFields(row: Fields): Fields {
  const present = Object.entries(row).filter(([, value]) => value !== null);
  return Object.fromEntries(present.map(([column, value]) => [fieldOf(column), value]));
}

function fieldOf(column: string): string {
  return column.replace(/_json$/, '').replace(/_([a-z])/g, (_, letter) => letter.toUpperCase());
}

function placeholders(values: unknown[]): string {
  return values.map(() => '?').join();
}
