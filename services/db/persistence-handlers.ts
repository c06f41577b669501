/*
 * Connects the persistence calls of the bridge to the functions that do the work, and passes their
 * results back. The arguments come in unchecked, so those that need it are tested here first: a
 * bad path or passphrase throws before any backup or encryption function is called.
 */
import { persistence } from '#bridge';
import { asString, handle } from '#services/base';
import { createBackup } from './backups/create';
import { listBackups } from './backups/folder';
import { restoreFromBackup } from './backups/restore';
import { checkpoint } from './checkpoint';
import { isPersistenceReadOnlyMode, setPersistenceReadOnlyMode } from './connection';
import { changePassphrase, disableEncryption, enableEncryption } from './encryption/change';
import { getEncryptionStatus } from './encryption/status';
import { runIntegrityCheck } from './integrity';
import { getStatus } from './persistence-status';

export function registerPersistenceHandlers(): void {
  handle(persistence.getStatus, getStatus);
  handle(persistence.runIntegrityCheck, runIntegrityCheck);
  handle(persistence.forceCheckpoint, checkpoint);
  handle(persistence.createBackup, () => createBackup('on-demand'));
  handle(persistence.listBackups, listBackups);
  handle(persistence.restoreFromBackup, (path) => restoreFromBackup(nonEmpty(path, 'backupPath')));
  handle(persistence.getEncryptionStatus, getEncryptionStatus);
  handle(persistence.enableEncryption, (passphrase) => enableEncryption(nonEmpty(passphrase, 'passphrase')));
  handle(persistence.disableEncryption, (passphrase) => disableEncryption(nonEmpty(passphrase, 'passphrase')));
  // Only the type is checked, so an empty string reaches `changePassphrase`, whereas the two calls
  // above refuse one.
  handle(persistence.changePassphrase, (from, to) => {
    if (typeof from !== 'string' || typeof to !== 'string') throw new Error('both passphrases must be strings');
    return changePassphrase(from, to);
  });
  handle(persistence.setReadOnlyMode, (enabled) => {
    // Anything but `true` itself, such as 1 or 'true', turns the mode off. The reply reads the
    // mode back and does not echo the argument.
    setPersistenceReadOnlyMode(enabled === true);
    return { readOnlyMode: isPersistenceReadOnlyMode() };
  });
}

function nonEmpty(value: unknown, name: string): string {
  const text = asString(value);
  if (!text) throw new Error(`${name} must be a non-empty string`);
  return text;
}
