/*
 * Runs an async loader from an effect and works out loading, data or error by comparing the last
 * stored answer with the current `load` and attempt, so no separate loading flag exists.
 */
import { useEffect, useState } from 'react';
import type { IpcResult } from '#bridge';

export interface Source<Data> {
  loading: boolean;
  data?: Data;
  error?: string;
  retry(): void;
}

/** What `load` answers. It runs again whenever it is another function, and an earlier one's answer is never shown. */
export function useSource<Data>(load: () => Promise<IpcResult<Data>>, delayMs = 0): Source<Data> {
  const [attempt, setAttempt] = useState(0);
  const [last, setLast] = useState<{ load: unknown; attempt: number; answer: IpcResult<Data> }>();

  useEffect(() => {
    let current = true;
    const timer = setTimeout(() => load().then((answer) => current && setLast({ load, attempt, answer })), delayMs);
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [load, attempt, delayMs]);

  const retry = () => setAttempt(attempt + 1);
  // Functions are compared by identity: a `load` written inline in the caller's render would be
  // new each time and never stop loading.
  if (last?.load !== load || last.attempt !== attempt) return { loading: true, retry };
  const { answer } = last;
  return { loading: false, retry, ...(answer.success ? { data: answer.data } : { error: `Error: ${answer.error}` }) };
}
