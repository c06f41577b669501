import type { Statement } from 'better-sqlite3-multiple-ciphers';
import type { Db } from './sqlite';

const statementsOf = new WeakMap<Db, Map<string, unknown>>();

/**
 * `db.prepare` for a fixed text that runs thousands of times, where compiling it costs as much as running it.
 * The statement is kept with its connection, so a reopened file gets a new one.
 */
export function prepared<Values extends unknown[] | object = unknown[], Row = unknown>(db: Db, sql: string) {
  const statements = statementsOf.get(db) ?? new Map<string, unknown>();
  statementsOf.set(db, statements);
  if (!statements.has(sql)) statements.set(sql, db.prepare(sql));
  return statements.get(sql) as Statement<Values, Row>;
}
