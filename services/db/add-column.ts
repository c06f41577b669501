import { errorMessage } from '#services/base';
import type { Db } from './sqlite';

/** Adds a column unless the table has one of that name. `definition` is an ADD COLUMN clause: the name comes first. */
export function safeAddColumn(db: Db, table: string, definition: string): void {
  const [name = ''] = definition.trim().split(/\s+/);
  if (hasColumn(db, table, name)) return;
  try {
    db.exec(`ALTER TABLE ${table} ADD COLUMN ${definition}`);
  } catch (error) {
    // Another process may have added it since the look-up.
    if (!/duplicate column name/i.test(errorMessage(error))) throw error;
  }
}

export function hasColumn(db: Db, table: string, name: string): boolean {
  return db.prepare('SELECT 1 FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE').get(table, name) !== undefined;
}
