import { errorMessage } from '#services/base';
import { inTurn } from '../maintenance-queue';
import { createBackup } from './create';
import { DAY_MS, pruneOldBackups } from './folder';

const FIRST_BACKUP_DELAY_MS = 30_000;
const FAILURES_BEFORE_WARNING = 3;

let stopRunning: (() => void) | undefined;

/** Backs up soon after the start and then daily, and tells `warn` when that keeps failing. Returns the stopper. */
export function startBackupRunner(warn: (message: string) => void): () => void {
  if (stopRunning) return stopRunning;
  let consecutiveFailures = 0;

  async function tick(): Promise<void> {
    try {
      await createBackup('periodic');
      consecutiveFailures = 0;
      // In turn, so that no backup is deleted while it is being restored.
      await inTurn(pruneOldBackups);
    } catch (error) {
      console.warn('[backup-runner] periodic backup failed:', error);
      consecutiveFailures += 1;
      if (consecutiveFailures < FAILURES_BEFORE_WARNING) return;
      const reason = errorMessage(error) || 'unknown error';
      warn(
        `Database backups have failed ${consecutiveFailures} times in a row: ${reason}. Your data is NOT being backed up.`,
      );
    }
  }

  const first = setTimeout(tick, FIRST_BACKUP_DELAY_MS).unref();
  const daily = setInterval(tick, DAY_MS).unref();
  const stop = () => {
    clearTimeout(first);
    clearInterval(daily);
    if (stopRunning === stop) stopRunning = undefined;
  };
  stopRunning = stop;
  return stop;
}
