import { mkdirSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import type { BackupInfo, BackupReason } from '#bridge';
import { renameWithRetry, reportEvent } from '#services/base';
import { checkpoint } from '../checkpoint';
import { openDatabaseFile, passphraseOf } from '../encryption/open';
import { removeDatabaseFile, removeSidecars } from '../file-swap';
import { queueMaintenance } from '../maintenance-queue';
import type { Db } from '../sqlite';
import { dbPath } from '../state';
import { backupDir, describeBackup, listBackups, todaysBackupPath } from './folder';
import { flushFile, runJob } from './jobs';

/** Always the same name, so that what a killed backup left goes with the next one. */
const UNFINISHED_BACKUP = 'unfinished.tmp';

/** The database has no task and the newest backup has some: it may have been wiped by accident. */
export class DatabaseEmptiedError extends Error {}

/** Today's backup is replaced only by a copy that was checked: a damaged database never ousts a good backup. */
export function createBackup(reason: BackupReason): Promise<BackupInfo> {
  return queueMaintenance(async () => {
    mkdirSync(backupDir(), { recursive: true });
    const path = todaysBackupPath();
    const unfinished = join(backupDir(), UNFINISHED_BACKUP);
    try {
      checkpoint();
    } catch (error) {
      console.warn('[backup-runner] pre-backup checkpoint failed (continuing):', error);
    }

    const passphrase = passphraseOf(dbPath());
    try {
      removeDatabaseFile(unfinished);
      await runJob({ kind: 'snapshot', path: dbPath(), passphrase, target: unfinished });
      await runJob({ kind: 'check', path: unfinished, passphrase, failure: 'Backup integrity check failed' });
      if (reason === 'periodic') refuseEmptiedDatabase(unfinished);
      await flushFile(unfinished);
      removeSidecars(path);
      // Freeing the replaced file takes long enough to be felt, so the first try is off this thread.
      await rename(unfinished, path).catch(() => renameWithRetry(unfinished, path));
    } finally {
      removeDatabaseFile(unfinished);
    }

    const backup = { ...describeBackup(path), reason };
    const payload = { path, bytes: backup.bytes, reason };
    reportEvent({ type: 'persistence.backup', actorKind: 'system', severity: 'info', payload });
    return backup;
  });
}

function refuseEmptiedDatabase(snapshot: string): void {
  const [newest] = listBackups();
  if (!newest || holdsTasks(snapshot) || !holdsTasks(newest.path)) return;
  throw new DatabaseEmptiedError(
    `The database holds no tasks, but the backup ${newest.name} does. If tasks were lost, restore that backup: ` +
      'no backup is replaced or deleted while the database is empty.',
  );
}

/** False also for a file that cannot be read, since nothing could be restored from it. */
function holdsTasks(path: string): boolean {
  let db: Db | undefined;
  try {
    db = openDatabaseFile(path, { fileMustExist: true });
    return db.prepare('SELECT 1 FROM conversations').get() !== undefined;
  } catch {
    return false;
  } finally {
    db?.close();
  }
}
