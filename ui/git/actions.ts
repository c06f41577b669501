// What the actions of these views have in common: they take several requests, and only one runs at a time.

import { useRef, useState } from 'react';
import type { IpcResult } from '#bridge';
import { request } from '#ui/state';

/** The data of an answer. A failure is thrown, and so ends the action that it is a step of. */
export async function dataOf<Data>(sent: Promise<IpcResult<Data>>, fallback: string): Promise<Data> {
  const answer = await request(sent);
  if (!answer.success) throw new Error(answer.error || fallback);
  return answer.data;
}

/** `run` ignores an action while another one runs, also before the view has been drawn as busy. */
export function useOneAtATime(onFailure: (error: unknown) => void) {
  const running = useRef(false);
  const [busy, setBusy] = useState(false);

  async function run(action: () => Promise<unknown>): Promise<void> {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    await action().catch(onFailure);
    running.current = false;
    setBusy(false);
  }

  return { busy, run };
}
