import { perRun } from '#platform';
import { dbState } from './state';

/**
 * A store's note that it has lost the database. It holds until the database is next opened, as after a restore
 * or once the keyring is unlocked: what a store went on keeping in memory then would be gone at exit.
 */
export function databaseLoss() {
  const noted = perRun(() => ({ afterOpens: -1 }));
  return {
    holds: () => noted().afterOpens === dbState().opens,
    note(): void {
      noted().afterOpens = dbState().opens;
    },
  };
}
