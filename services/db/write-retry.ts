import { sleepBlocking } from '#services/base';
import { isBusyError } from './errors';

/** Repeats a synchronous write that met a busy database, with a delay that doubles. */
export function withWriteRetry<T>(write: () => T, { maxRetries = 3, baseDelayMs = 50, label = 'db-write' } = {}): T {
  for (let retries = 0; ; retries++) {
    try {
      return write();
    } catch (error) {
      if (!isBusyError(error)) throw error;
      if (retries >= maxRetries) {
        console.warn(`[db] ${label}: SQLITE_BUSY after ${retries} retries — giving up`);
        throw error;
      }
      const delayMs = baseDelayMs * 2 ** retries;
      console.warn(`[db] ${label}: SQLITE_BUSY on attempt ${retries + 1}; backing off ${delayMs}ms`);
      sleepBlocking(delayMs);
    }
  }
}
