// Turning encryption on or off and changing the passphrase are one operation: rekey a copy, check it, swap
// it in. Rekeying in place could destroy the only copy. From the closing of the connection to the end of the
// swap everything is synchronous, so no store can write a row that the copy lacks.

import { copyFileSync, existsSync, statSync } from 'node:fs';
import { app } from '#bridge';
import { errorMessage, push, userDataPath } from '#services/base';
import { hasPlaintextConsent, isEncryptionAvailable, PlaintextConsentRequiredError } from '#services/settings';
import { createBackup } from '../backups/create';
import { closeDb, setPersistenceReadOnlyMode } from '../connection';
import { IN_USE_ELSEWHERE } from '../errors';
import { fileTimestamp, removeDatabaseFile, swapDatabaseFile } from '../file-swap';
import { queueMaintenance } from '../maintenance-queue';
import type { Db } from '../sqlite';
import { dbPath } from '../state';
import { isDatabaseEncrypted, markEncrypted } from './marker';
import { openWithPassphrase, type Passphrase } from './open';
import {
  clearStoredPassphrase,
  dropPendingPassphrase,
  ENCRYPTION_PROVIDER,
  promotePendingPassphrase,
  writePendingPassphrase,
} from './passphrase';
import { cipherLoadError } from './status';

const MIN_PASSPHRASE_LENGTH = 8;

export function enableEncryption(passphrase: string): Promise<{ migratedFrom: string }> {
  return changeEncryption(() => {
    const loadError = cipherLoadError();
    if (loadError) {
      throw new Error(
        `SQLCipher binding unavailable: ${loadError}. Install better-sqlite3-multiple-ciphers to enable encryption.`,
      );
    }
    requireLength(passphrase, 'encryption passphrase');
    if (isDatabaseEncrypted()) throw new Error('database is already encrypted; use changePassphrase()');
    requireStorable();
    return { migratedFrom: rekeyDatabase(null, passphrase) };
  });
}

/** Takes the passphrase that the user typed, so it also works when the stored one is lost. */
export function disableEncryption(passphrase: string): Promise<{ decryptedFrom: string }> {
  return changeEncryption(() => {
    requireEncrypted();
    return { decryptedFrom: rekeyDatabase(passphrase, null) };
  });
}

export function changePassphrase(oldPassphrase: string, newPassphrase: string): Promise<void> {
  return changeEncryption(() => {
    requireEncrypted();
    requireLength(newPassphrase, 'new passphrase');
    requireStorable();
    rekeyDatabase(oldPassphrase, newPassphrase);
  });
}

/** Runs `change` with the connection closed. A backup follows, for those under an earlier passphrase no longer open. */
async function changeEncryption<Result>(change: () => Result): Promise<Result> {
  const result = await queueMaintenance(() => {
    closeDb();
    setPersistenceReadOnlyMode(false);
    return change();
  });
  try {
    await createBackup('on-demand');
  } catch (error) {
    // The change itself has succeeded: told otherwise, the user would hold on to the wrong passphrase.
    const message = `The encryption was changed, but the backup after it failed: ${errorMessage(error)}`;
    console.warn(`[db] ${message}`);
    push(app.onWarning, { message });
  }
  return result;
}

function requireEncrypted(): void {
  if (cipherLoadError()) throw new Error('SQLCipher binding unavailable');
  if (!isDatabaseEncrypted()) throw new Error('database is not encrypted');
}

function requireLength(passphrase: string, name: string): void {
  if (passphrase.length >= MIN_PASSPHRASE_LENGTH) return;
  throw new Error(`${name} must be at least ${MIN_PASSPHRASE_LENGTH} characters`);
}

function requireStorable(): void {
  if (!isEncryptionAvailable() && !hasPlaintextConsent()) throw new PlaintextConsentRequiredError(ENCRYPTION_PROVIDER);
}

/** Answers the name under which the previous file is kept. */
function rekeyDatabase(from: Passphrase, to: Passphrase): string {
  const path = dbPath();
  if (!existsSync(path)) throw new Error(`source database not found at ${path}`);
  const staged = userDataPath(to === null ? 'oskavel-dec.db' : 'oskavel-enc.db');
  const keptAs = `${path}.${from === null ? 'preencrypt' : 'encrypted'}-${fileTimestamp()}`;

  // Proves the passphrase; and the last connection to close folds the write-ahead log into the file.
  withFile(path, from, () => {});
  const { mtimeMs } = statSync(path);
  const requireUndisturbed = () => {
    if (!existsSync(`${path}-wal`) && statSync(path).mtimeMs === mtimeMs) return;
    throw new Error(IN_USE_ELSEWHERE);
  };

  try {
    requireUndisturbed();
    stageRekeyedCopy(path, staged, from, to);
    requireUndisturbed();
    if (to !== null) writePendingPassphrase(to);
    swapDatabaseFile({
      operation: 'Encryption change',
      path,
      staged,
      keptAs,
      rejectedAs: staged,
      finish() {
        markEncrypted(to !== null);
        if (to === null) clearStoredPassphrase();
        else promotePendingPassphrase();
      },
      undo() {
        markEncrypted(from !== null);
        if (to !== null) dropPendingPassphrase();
      },
    });
  } finally {
    removeDatabaseFile(staged);
  }
  return keptAs;
}

function stageRekeyedCopy(path: string, staged: string, from: Passphrase, to: Passphrase): void {
  removeDatabaseFile(staged);
  copyFileSync(path, staged);
  withFile(staged, from, (db) => {
    // Rekeying builds the file afresh, which would hide some damage from the check after it.
    requireSound(db, 'quick_check');
    db.pragma('journal_mode = DELETE');
    db.rekey(Buffer.from(to ?? ''));
  });
  withFile(staged, to, (db) => {
    requireSound(db, 'integrity_check');
    // The next open could not make this switch while a backup is reading the file.
    db.pragma('journal_mode = WAL');
  });
}

function requireSound(db: Db, check: 'quick_check' | 'integrity_check'): void {
  if (db.pragma(check, { simple: true }) !== 'ok') throw new Error('Database integrity check failed');
}

function withFile(path: string, passphrase: Passphrase, use: (db: Db) => void): void {
  const db = openWithPassphrase(path, passphrase, { fileMustExist: true });
  try {
    use(db);
  } finally {
    db.close();
  }
}
