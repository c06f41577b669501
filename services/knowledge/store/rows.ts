import { getDb } from '#services/db';

/** The first row of a statement whose columns are named like the record's fields. NULL reads as an absent field. */
export function queryRecord<Stored>(sql: string, parameters: object): Stored | null {
  const row = getDb().prepare<object, object>(sql).get(parameters);
  return row ? (Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Stored) : null;
}
