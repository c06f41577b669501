import { sleepBlocking } from '#services/base';
import { isBusyError } from './errors';

const MAX_RETRIES = 3;
const FIRST_DELAY_MS = 50;

/** Repeats a synchronous write that met a busy database, with a delay that doubles. `label` names it in the log. */
export function withWriteRetry<T>(write: () => T, { label = 'db-write' } = {}): T {
  for (let retries = 0; ; retries++) {
    try {
      return write();
    } catch (error) {
      if (!isBusyError(error)) throw error;
      if (retries >= MAX_RETRIES) {
        console.warn(`[db] ${label}: SQLITE_BUSY after ${retries} retries — giving up`);
        throw error;
      }
      const delayMs = FIRST_DELAY_MS * 2 ** retries;
      console.warn(`[db] ${label}: SQLITE_BUSY on attempt ${retries + 1}; backing off ${delayMs}ms`);
      sleepBlocking(delayMs);
    }
  }
}
