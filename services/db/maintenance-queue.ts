import { perRun } from '#platform';

const maintenance = perRun(() => ({ last: Promise.resolve() as Promise<unknown>, unfinished: 0 }));

/**
 * Runs backups, restores and encryption changes one after another. Each reads or replaces the database file, and
 * none may find the file or its passphrase changed halfway.
 */
export function queueMaintenance<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  const queue = maintenance();
  queue.unfinished += 1;
  const result = queue.last.then(work).finally(() => {
    queue.unfinished -= 1;
  });
  queue.last = result.catch(() => {});
  return result;
}

export function isMaintenanceRunning(): boolean {
  return maintenance().unfinished > 0;
}
