import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync } from 'node:fs';
import { chmod, copyFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type { RestoreResult } from '#bridge';
import { perRun } from '#platform';
import { errorCode, reportEvent } from '#services/base';
import { closeDb, getDb, isPersistenceReadOnlyMode, setPersistenceReadOnlyMode } from '../connection';
import { isWrongKey, type Passphrase, passphraseInForce, passphraseOf } from '../encryption/open';
import { IN_USE_ELSEWHERE, isBusyError } from '../errors';
import { fileTimestamp, removeDatabaseFile, swapDatabaseFile } from '../file-swap';
import { queueMaintenance } from '../maintenance-queue';
import { type Db, openSqlite } from '../sqlite';
import { dbPath } from '../state';
import { BACKUP_FILE_PATTERN, backupDir } from './folder';
import { flushFile, runJob } from './jobs';

const UNSOUND_BACKUP = 'Backup integrity check failed';

const restores = perRun(() => ({ running: false }));

/** The database stays in use until the swap; what is written until then is in the files kept as `movedTo`. */
export async function restoreFromBackup(backupPath: string): Promise<RestoreResult> {
  requireOwnBackup(backupPath);
  const state = restores();
  if (state.running) throw new Error('A database restore is already running');
  state.running = true;
  try {
    return await queueMaintenance(() => restore(backupPath));
  } finally {
    state.running = false;
  }
}

function requireOwnBackup(path: string): void {
  if (!existsSync(path)) throw new Error(`restoreFromBackup: backup file not found: ${path}`);
  const name = basename(path);
  if (!BACKUP_FILE_PATTERN.test(name)) throw new Error(`restoreFromBackup: not a recognized backup filename: ${name}`);
  if (dirname(realpathSync.native(path)) !== realpathSync.native(backupDir())) {
    throw new Error('restoreFromBackup: backup is outside the application backup directory');
  }
}

async function restore(backupPath: string): Promise<RestoreResult> {
  const staged = `${dbPath()}.restore-${randomUUID()}`;
  try {
    await stage(backupPath, staged);
    const movedTo = install(staged);
    const payload = { fromPath: backupPath, toPath: dbPath(), movedTo };
    reportEvent({ type: 'persistence.recovery', actorKind: 'user', severity: 'warning', payload });
    return { movedTo, restoredFrom: backupPath, restoredAt: Date.now() };
  } finally {
    try {
      removeDatabaseFile(staged);
    } catch (error) {
      console.warn('[backup-runner] staged restore file retained:', staged, error);
    }
  }
}

/** A restore never changes whether the database is encrypted: the copy takes the key that is in force. */
async function stage(backupPath: string, staged: string): Promise<void> {
  const passphrase = passphraseOfBackup(backupPath);
  const newPassphrase = passphraseInForce();
  await runJob({ kind: 'check', path: backupPath, passphrase, failure: UNSOUND_BACKUP });
  await copyFile(backupPath, staged);
  // The copy of a write-protected backup would be a write-protected database.
  await chmod(staged, 0o600);
  if (passphrase !== newPassphrase) await runJob({ kind: 'rekey', path: staged, passphrase, newPassphrase });
  const failure = 'Staged backup integrity check failed';
  await runJob({ kind: 'check', path: staged, passphrase: newPassphrase, failure });
  await flushFile(staged);
}

function passphraseOfBackup(path: string): Passphrase {
  try {
    return passphraseOf(path);
  } catch (cause) {
    if (errorCode(cause) === 'SQLITE_CORRUPT') throw new Error(UNSOUND_BACKUP, { cause });
    if (!isWrongKey(cause)) throw cause;
    const reason = 'the file is not a database, or is encrypted with an earlier passphrase';
    throw new Error(`${UNSOUND_BACKUP}: ${reason}`, { cause });
  }
}

/** Synchronous, so that no store opens the database halfway. Answers the kept name of the replaced files. */
function install(staged: string): string {
  const keptAs = `${dbPath()}.corrupt-${fileTimestamp()}-${randomUUID().slice(0, 8)}`;
  const wasReadOnly = isPersistenceReadOnlyMode();
  closeDb({ checkpoint: false });
  if (isOpenElsewhere()) throw new Error(IN_USE_ELSEWHERE);
  swapDatabaseFile({
    operation: 'Database restore',
    path: dbPath(),
    staged,
    keptAs,
    rejectedAs: `${staged}.failed`,
    finish() {
      setPersistenceReadOnlyMode(false);
      getDb();
    },
    undo: () => setPersistenceReadOnlyMode(wasReadOnly),
  });
  return keptAs;
}

/**
 * Another process would go on writing to the replaced file. Its write-ahead log is no proof of it, since a crash
 * leaves one too, so this asks for the exclusive lock. Any other failure is damage, which the restore is to mend.
 */
function isOpenElsewhere(): boolean {
  if (!existsSync(`${dbPath()}-wal`)) return false;
  let db: Db | undefined;
  try {
    db = openSqlite(dbPath(), { fileMustExist: true });
    const passphrase = passphraseInForce();
    db.pragma('busy_timeout = 0');
    if (passphrase !== null) db.key(Buffer.from(passphrase));
    db.pragma('locking_mode = EXCLUSIVE');
    db.pragma('schema_version');
    return false;
  } catch (error) {
    return isBusyError(error);
  } finally {
    db?.close();
  }
}
