import { useCallback, useEffect, useRef, useState } from 'react';
import type { IpcResult } from '#bridge';
import { request } from '#ui/state';

/** Asks at mount and at every `check`, and keeps the answer to the latest. `ask` must not change. */
export function useCheck<Data>(ask: () => Promise<IpcResult<Data>>) {
  const [answer, setAnswer] = useState<IpcResult<Data>>();
  const latest = useRef(0);

  const check = useCallback(async () => {
    const attempt = ++latest.current;
    // A retry that fails again must be seen to have happened.
    setAnswer((shown) => (shown?.success ? shown : undefined));
    const answered = await request(ask());
    if (attempt === latest.current) setAnswer(answered);
  }, [ask]);

  useEffect(() => void check(), [check]);
  return { answer, check };
}
