import { useCallback, useEffect, useRef, useState } from 'react';
import type { IpcResult } from '#bridge';
import { request } from '#ui/state';

type Load<Data> = () => Promise<IpcResult<Data>>;

/**
 * Asks when the page opens, and again at `reload`. What was loaded stays during a reload and after a failed one, and
 * only the latest question's answer counts. Another `load` starts from nothing, so its identity must be stable.
 */
export function useLoaded<Data>(load: Load<Data>) {
  const [state, setState] = useState<{ from: Load<Data>; data?: Data; error?: string }>();
  const current = useRef(load);
  const asked = useRef(0);

  const reload = useCallback(async () => {
    const from = current.current;
    const question = ++asked.current;
    const answer = await request(from());
    if (question !== asked.current) return;
    setState((before) =>
      answer.success
        ? { from, data: answer.data }
        : { from, data: before?.from === from ? before.data : undefined, error: answer.error },
    );
  }, []);

  useEffect(() => {
    current.current = load;
    void reload();
  }, [load, reload]);

  const shown = state?.from === load ? state : undefined;
  return { data: shown?.data, error: shown?.error, loading: !shown, reload };
}
