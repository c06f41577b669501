import { getDb } from '#services/db';

/** The rows of a statement whose columns are named like the record's fields. NULL reads as an absent field. */
export function queryRecords<Stored>(sql: string, parameters: object = {}): Stored[] {
  const rows = getDb().prepare<object, object>(sql).all(parameters);
  return rows.map((row) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Stored);
}
