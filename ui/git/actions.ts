// What the actions of these views have in common: they take several requests, and only one runs at a time.

import { useRef, useState } from 'react';
import { create } from 'zustand';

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

/** How many the user has made here. The review does not follow the disk, but it must follow these. */
export const useCommitsAndPushes = create<number>(() => 0);
