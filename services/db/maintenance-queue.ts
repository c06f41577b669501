let last: Promise<unknown> = Promise.resolve();
let unfinished = 0;

/**
 * Backups, restores and encryption changes take turns. Each reads or replaces the database file, and none
 * may find the file or its passphrase changed halfway.
 */
export function inTurn<Result>(work: () => Result | Promise<Result>): Promise<Result> {
  unfinished += 1;
  const result = last.then(work).finally(() => {
    unfinished -= 1;
  });
  last = result.catch(() => {});
  return result;
}

export function isMaintenanceRunning(): boolean {
  return unfinished > 0;
}
