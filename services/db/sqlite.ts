import Database from 'better-sqlite3-multiple-ciphers';

export type Db = Database.Database;

export interface OpenOptions {
  readonly?: boolean;
  fileMustExist?: boolean;
}

/** How long a statement waits for another connection's lock. */
export const BUSY_TIMEOUT_MS = 5000;

/** The one place where SQLite files are opened. An encrypted file is given its key afterwards. */
export function openSqlite(path: string, { readonly = false, fileMustExist = false }: OpenOptions = {}): Db {
  return new Database(path, { readonly, fileMustExist, timeout: BUSY_TIMEOUT_MS });
}
