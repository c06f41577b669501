/** Stops the whole back end: only for the short waits of work that must stay synchronous. */
export function sleepBlocking(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
