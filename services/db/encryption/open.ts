// Opens a database file plain or encrypted, whichever fits. The marker says what to try first, but the file
// decides: a crash during an encryption change can leave marker and key store one step behind it.
// The file is asked through SQLite, never by reading its header: closing any other descriptor of a file
// drops the locks that this process's connections hold on it.
// Nothing here may call `getDb` or record an event, since it runs while the database is being opened.

import { errorCode, errorMessage } from '#services/base';
import { type Db, type OpenOptions, openSqlite } from '../sqlite';
import { dbPath } from '../state';
import { isDatabaseEncrypted, markEncrypted } from './marker';
import { promotePendingPassphrase, readPendingPassphrase, readStoredPassphrase } from './passphrase';

/** Null stands for a plain file. */
export type Passphrase = string | null;

export function openDatabaseFile(path: string, options: OpenOptions): Db {
  return unlock(path, options).db;
}

/** The stored passphrase that opens the file. */
export function passphraseOf(path: string): Passphrase {
  const { db, passphrase } = unlock(path, { fileMustExist: true });
  db.close();
  return passphrase;
}

/** What the live database is taken to be encrypted with, without asking the file, which may be damaged. */
export function passphraseInForce(): Passphrase {
  const [first = null] = candidates();
  return first;
}

export function openWithPassphrase(path: string, passphrase: Passphrase, options: OpenOptions): Db {
  const db = openSqlite(path, options);
  try {
    if (passphrase !== null) db.key(Buffer.from(passphrase));
    // Setting a key checks nothing; only reading a page shows whether it fits.
    db.prepare('SELECT count(*) FROM sqlite_master').get();
    return db;
  } catch (error) {
    db.close();
    if (passphrase === null || !isWrongKey(error)) throw error;
    throw new Error(`encrypted database: passphrase rejected (${errorMessage(error)})`, { cause: error });
  }
}

/** To SQLite a wrong key, a missing key and a file that is no database are all the same. */
export function isWrongKey(error: unknown): boolean {
  return errorCode(error) === 'SQLITE_NOTADB' || (error instanceof Error && isWrongKey(error.cause));
}

function unlock(path: string, options: OpenOptions): { db: Db; passphrase: Passphrase } {
  const fileMustExist = Boolean(options.fileMustExist) || isDatabaseEncrypted();
  let firstRefusal: unknown;
  for (const passphrase of candidates()) {
    try {
      const db = openWithPassphrase(path, passphrase, { ...options, fileMustExist });
      if (path === dbPath()) catchUpWithFile(passphrase);
      return { db, passphrase };
    } catch (error) {
      if (!isWrongKey(error)) throw error;
      firstRefusal ??= error;
    }
  }
  throw firstRefusal;
}

/** Lazy, so that a plain database opens without the key store or the secret storage. */
function* candidates(): Generator<Passphrase> {
  const marked = isDatabaseEncrypted();
  if (!marked) yield null;
  const stored = readStoredPassphrase();
  if (stored !== null) yield stored;
  const pending = readPendingPassphrase();
  if (pending !== null) yield pending;
  if (!marked) return;
  if (stored === null && pending === null)
    throw new Error('database is encrypted but no stored passphrase is available');
  yield null;
}

/** A failure costs nothing: the next open finds its way in as this one did, and tries again. */
function catchUpWithFile(passphrase: Passphrase): void {
  try {
    markEncrypted(passphrase !== null);
    if (passphrase !== null && passphrase !== readStoredPassphrase()) promotePendingPassphrase();
  } catch (error) {
    console.warn('[db] could not finish an interrupted encryption change:', error);
  }
}
