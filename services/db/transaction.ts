import { getDb } from './connection';
import type { Db } from './sqlite';

/**
 * Saves all that `work` writes, or none of it when it throws; inside another transaction it is a savepoint.
 * The write lock is taken first, because SQLite does not wait for it once a transaction has read.
 */
export function transaction<T>(work: (db: Db) => T): T {
  const db = getDb();
  return db.transaction(() => work(db)).immediate();
}
