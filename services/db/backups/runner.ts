/*
 * Backs up 30 seconds after the start and then daily, and prunes only after a backup has
 * succeeded. Failures end in `tick`: an emptied database warns once until a backup succeeds again,
 * while others are counted in a row. The timers belong to one runner, remembered for the run, and
 * its stop function clears both.
 */
import { existsSync } from 'node:fs';
import type { Off } from '#bridge';
import { perRun } from '#platform';
import { errorMessage } from '#services/base';
import { queueMaintenance } from '../maintenance-queue';
import { dbPath } from '../state';
import { createBackup, DatabaseEmptiedError } from './create';
import { DAY_MS, pruneOldBackups } from './folder';

const FIRST_BACKUP_DELAY_MS = 30_000;
const FAILURES_BEFORE_WARNING = 3;

const runner = perRun<{ stop?: Off }>(() => ({}));

/** Backs up soon after the start and then daily, and tells `warn` when the user's data is at risk. */
export function startBackupRunner(warn: (message: string) => void): Off {
  const running = runner();
  // A second start gets the first one's stop function; its own `warn` is not used.
  if (running.stop) return running.stop;
  let consecutiveFailures = 0;
  let hasWarnedOfEmptyDatabase = false;

  async function tick(): Promise<void> {
    if (!existsSync(dbPath())) return;
    try {
      await createBackup('periodic');
      consecutiveFailures = 0;
      hasWarnedOfEmptyDatabase = false;
      // Queued, so that no backup is deleted while it is being restored.
      await queueMaintenance(pruneOldBackups);
    } catch (error) {
      if (error instanceof DatabaseEmptiedError) reportEmptyDatabase(error);
      else reportFailure(error);
    }
  }

  function reportEmptyDatabase({ message }: Error): void {
    if (hasWarnedOfEmptyDatabase) return;
    hasWarnedOfEmptyDatabase = true;
    console.warn(`[backup-runner] ${message}`);
    warn(message);
  }

  function reportFailure(error: unknown): void {
    console.warn('[backup-runner] periodic backup failed:', error);
    consecutiveFailures += 1;
    // The first and second failures are only logged; the third and each later one also warn.
    if (consecutiveFailures < FAILURES_BEFORE_WARNING) return;
    const reason = errorMessage(error) || 'unknown error';
    warn(
      `Database backups have failed ${consecutiveFailures} times in a row: ${reason}. Your data is NOT being backed up.`,
    );
  }

  const first = setTimeout(tick, FIRST_BACKUP_DELAY_MS).unref();
  const daily = setInterval(tick, DAY_MS).unref();
  const stop = () => {
    clearTimeout(first);
    clearInterval(daily);
    // A stop function called again after a new start must not forget the newer runner.
    if (running.stop === stop) running.stop = undefined;
  };
  running.stop = stop;
  return stop;
}
