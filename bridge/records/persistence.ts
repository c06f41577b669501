export interface CheckpointResult {
  /** False when another connection kept the checkpoint from finishing. */
  ok: boolean;
  pagesInWal: number;
  pagesCheckpointed: number;
  durationMs: number;
}

export interface IntegrityResult {
  ok: boolean;
  /** "ok", or what is wrong, one finding a line. */
  result: string;
  ranAt: number;
  durationMs: number;
}

export interface EncryptionStatus {
  /** Whether the SQLite library with the ciphers could be loaded. */
  bindingAvailable: boolean;
  bindingError: string | null;
  databaseEncrypted: boolean;
  /** Whether the passphrase can be read from the key store just now. */
  passphraseStored: boolean;
}

export type BackupReason = 'periodic' | 'on-demand';

export interface BackupInfo {
  path: string;
  name: string;
  mtime: number;
  bytes: number;
  /** Known only when the backup has just been taken. */
  reason?: BackupReason;
}

export interface RestoreResult {
  /** The name under which the replaced database is kept. */
  movedTo: string;
  restoredFrom: string;
  restoredAt: number;
}

export interface PersistenceStatus {
  dbPath: string;
  dbBytes: number | null;
  walBytes: number | null;
  shmBytes: number | null;
  readOnlyMode: boolean;
  /** Why the database cannot be opened; null when it is open. Backups can be listed and restored either way. */
  openError: string | null;
  lastCheckpoint: CheckpointResult | null;
  lastIntegrity: IntegrityResult | null;
  backupDir: string;
  backupCount: number;
  latestBackup: BackupInfo | null;
}

/** What the back end hands to its backup thread. A null passphrase stands for a plain file. */
export type BackupJob = { path: string; passphrase: string | null } & (
  | { kind: 'snapshot'; target: string }
  | { kind: 'rekey'; newPassphrase: string | null }
  | { kind: 'check'; failure: string }
);

export interface BackupJobAnswer {
  error?: string;
}
