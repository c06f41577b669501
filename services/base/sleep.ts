/** A longer delay would make a timer fire at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/** Stops the whole back end: only for the short waits of work that must stay synchronous. */
export function sleepBlocking(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
