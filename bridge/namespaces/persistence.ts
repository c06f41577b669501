/*
 * Looks after the stored data: status, integrity check, checkpoint, backups, encryption and
 * read-only mode. A backup is restored by its path, not by an id.
 */
import { request } from '../declare';
import type {
  BackupInfo,
  CheckpointResult,
  EncryptionStatus,
  IntegrityResult,
  PersistenceStatus,
  RestoreResult,
} from '../records/persistence';

/**
 * changePassphrase takes the old passphrase first; both are plain strings, so swapping them still
 * compiles. Enabling encryption answers with migratedFrom and disabling it with decryptedFrom, so
 * one handler cannot read both results by the same field.
 */
export const persistence = {
  getStatus: request<[], PersistenceStatus>('persistence:getStatus', 0),
  runIntegrityCheck: request<[], IntegrityResult>('persistence:runIntegrityCheck', 0),
  forceCheckpoint: request<[], CheckpointResult>('persistence:forceCheckpoint', 0),
  createBackup: request<[], BackupInfo>('persistence:createBackup', 0),
  listBackups: request<[], BackupInfo[]>('persistence:listBackups', 0),
  restoreFromBackup: request<[backupPath: string], RestoreResult>('persistence:restoreFromBackup', 1),
  getEncryptionStatus: request<[], EncryptionStatus>('persistence:getEncryptionStatus', 0),
  enableEncryption: request<[passphrase: string], { migratedFrom: string }>('persistence:enableEncryption', 1),
  disableEncryption: request<[passphrase: string], { decryptedFrom: string }>('persistence:disableEncryption', 1),
  changePassphrase: request<[oldPassphrase: string, newPassphrase: string], null>('persistence:changePassphrase', 2),
  setReadOnlyMode: request<[enabled: boolean], { readOnlyMode: boolean }>('persistence:setReadOnlyMode', 1),
};
