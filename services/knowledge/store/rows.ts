import type { Fields } from '#bridge';
import { getDb } from '#services/db';

/** The rows of a statement whose columns are named like the record's fields. NULL reads as an absent field. */
export function queryRecords<Stored>(sql: string, parameters: object = {}): Stored[] {
  const query = getDb().prepare<object, unknown[]>(sql).raw();
  const names = query.columns().map(({ name }) => name);
  // Each record is built once from bare values: a collection may list thousands of documents.
  return query.all(parameters).map((values) => {
    const record: Fields = {};
    names.forEach((name, column) => {
      if (values[column] !== null) record[name] = values[column];
    });
    return record as Stored;
  });
}
