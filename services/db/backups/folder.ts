/*
 * Decides where backups lie, what they are called and which are too old. The name built for today
 * must match the pattern, because listing, and with it pruning, passes over every other file. The
 * folder is read afresh on each call, so callers see what is on disk now.
 */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { BackupInfo } from '#bridge';
import { userDataPath } from '#services/base';
import { removeSidecars } from '../file-swap';

export const BACKUP_FILE_PATTERN = /^oskavel-(\d{4}-\d{2}-\d{2})\.db$/;
export const DAY_MS = 86_400_000;
const DEFAULT_RETENTION_DAYS = 14;

export function backupDir(): string {
  return userDataPath('backups');
}

/** One file a UTC day. */
export function todaysBackupPath(): string {
  return join(backupDir(), `oskavel-${new Date().toISOString().slice(0, 10)}.db`);
}

export function describeBackup(path: string): BackupInfo {
  const { mtimeMs, size } = statSync(path);
  return { path, name: basename(path), mtime: mtimeMs, bytes: size };
}

/** Newest first. */
export function listBackups(): BackupInfo[] {
  if (!existsSync(backupDir())) return [];
  return readdirSync(backupDir(), { withFileTypes: true })
    .filter((entry) => entry.isFile() && BACKUP_FILE_PATTERN.test(entry.name))
    .flatMap(({ name }) => {
      // A file may vanish between the reading of the folder and this look at it; it is then left
      // out instead of failing the whole list.
      try {
        return describeBackup(join(backupDir(), name));
      } catch {
        return [];
      }
    })
    .sort((a, b) => b.mtime - a.mtime);
}

/** Goes by the time of modification, not by the date in the name. */
export async function pruneOldBackups(): Promise<void> {
  // At noon on the 15th this is noon on the 1st.
  const cutOff = Date.now() - DEFAULT_RETENTION_DAYS * DAY_MS;
  for (const { path } of listBackups().filter(({ mtime }) => mtime < cutOff)) {
    try {
      await rm(path);
      removeSidecars(path);
    } catch (error) {
      console.warn(`[backup-runner] failed to prune ${path}:`, error);
    }
  }
}
