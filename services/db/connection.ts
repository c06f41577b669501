// The back end has one connection, opened by whoever needs it first. Restore, encryption and read-only
// mode close it, so a store asks `getDb` for every operation and keeps neither handle nor statement.

import { checkpoint } from './checkpoint';
import { openDatabaseFile } from './encryption/open';
import { runIntegrityCheck } from './integrity';
import { refuseNewerDatabase, runMigrations } from './migrations';
import { initLegacySchema } from './schema';
import type { Db } from './sqlite';
import { dbPath, dbState } from './state';
import { loadSqliteVec } from './vec';
import { withWriteRetry } from './write-retry';

/** A failed open leaves nothing behind: the next call tries all of it again. */
export function getDb(): Db {
  return dbState().db ?? openAndInit();
}

function openAndInit(): Db {
  const state = dbState();
  if (state.closedForGood) throw new Error('The database is closed: Oskavel is quitting');
  const db = openDatabaseFile(dbPath(), { readonly: state.readOnly, fileMustExist: state.readOnly });
  // Published at once: the integrity check records an event, which must not start a second open.
  state.db = db;
  try {
    db.pragma('foreign_keys = ON');
    loadSqliteVec(db);
    if (!state.readOnly) prepareForWriting(db);
    runIntegrityCheck();
    state.opens += 1;
    return db;
  } catch (error) {
    state.db = undefined;
    db.close();
    throw error;
  }
}

function prepareForWriting(db: Db): void {
  refuseNewerDatabase(db);
  // SQLite does not wait for the lock of this switch when another process makes it at the same moment.
  withWriteRetry(() => db.pragma('journal_mode = WAL'), { label: 'journal-mode' });
  initLegacySchema(db);
  runMigrations(db);
}

export function closeDb(options: { checkpoint?: boolean } = {}): void {
  const state = dbState();
  if (!state.db) return;
  try {
    if (options.checkpoint !== false && !state.readOnly) checkpoint();
  } catch (error) {
    console.warn('[db] checkpoint on close failed:', error);
  }
  state.db.close();
  state.db = undefined;
}

/** For the quit. Killed children and aborted requests still report afterwards, and would open the file again. */
export function closeDbForGood(): void {
  dbState().closedForGood = true;
  closeDb();
}

/** Takes effect with the next `getDb`. */
export function setPersistenceReadOnlyMode(enabled: boolean): void {
  if (enabled === dbState().readOnly) return;
  closeDb({ checkpoint: false });
  dbState().readOnly = enabled;
}

export function isPersistenceReadOnlyMode(): boolean {
  return dbState().readOnly;
}
