/** Rejects with the signal's reason as soon as it fires. The work is not stopped: its outcome is dropped. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}

/** Gives `work` a signal that also fires when the time is up, and does not wait for it beyond that. */
export async function withinLimit<Result>(
  limitMs: number,
  signal: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<Result>,
  lateMessage = `No answer within ${limitMs} ms`,
): Promise<Result> {
  const limit = new AbortController();
  const timer = setTimeout(() => limit.abort(new Error(lateMessage)), limitMs);
  const either = signal ? AbortSignal.any([signal, limit.signal]) : limit.signal;
  try {
    return await untilAborted(work(either), either);
  } finally {
    clearTimeout(timer);
  }
}
