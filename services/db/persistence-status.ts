/*
 * Gathers one snapshot of the database's health: file sizes, mode, last checks and backups. A
 * failure to open does not reject but becomes `openError`, so the rest is still reported.
 */
import { statSync } from 'node:fs';
import type { PersistenceStatus } from '#bridge';
import { desktop } from '#platform';
import { errorMessage, ifReadable } from '#services/base';
import { isEncryptionAvailable } from '#services/settings';
import { backupDir, listBackups } from './backups/folder';
import { getLastCheckpointResult } from './checkpoint';
import { getDb, isPersistenceReadOnlyMode } from './connection';
import { isDatabaseEncrypted } from './encryption/marker';
import { getLastIntegrityResult } from './integrity';
import { dbPath } from './state';

/** Opens the database when it is closed, since only trying shows whether it can be opened. */
export async function getStatus(): Promise<PersistenceStatus> {
  // Comes first, so the sizes and the mode below are read after the attempt to open.
  const openError = await tryToOpen();
  // The first entry is reported as the latest backup, which relies on the list being ordered
  // newest first.
  const backups = listBackups();
  return {
    dbPath: dbPath(),
    dbBytes: sizeOf(dbPath()),
    walBytes: sizeOf(`${dbPath()}-wal`),
    shmBytes: sizeOf(`${dbPath()}-shm`),
    readOnlyMode: isPersistenceReadOnlyMode(),
    openError,
    lastCheckpoint: getLastCheckpointResult(),
    lastIntegrity: getLastIntegrityResult(),
    backupDir: backupDir(),
    backupCount: backups.length,
    latestBackup: backups[0] ?? null,
  };
}

async function tryToOpen(): Promise<string | null> {
  try {
    getDb();
    return null;
  } catch (error) {
    // The user may have unlocked the keyring since the start.
    const wasLockedOut = isDatabaseEncrypted() && !isEncryptionAvailable();
    // Tries again only after a refresh that succeeded. If the keyring is then available and
    // opening still fails, `wasLockedOut` is false and the error is returned.
    if (wasLockedOut && (await desktop().secrets.refresh())) return tryToOpen();
    return errorMessage(error);
  }
}

function sizeOf(path: string): number | null {
  // `??` keeps the size 0 of an empty file, which `||` would turn into null.
  return ifReadable(() => statSync(path).size) ?? null;
}
