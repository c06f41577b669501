import { useState } from 'react';
import type { Outcome } from './status-card';
import type { Action } from './use-action';

/** The test of a service, as the action "test". Its outcome stays until the next test, or until it is cleared. */
export function useTest(action: Action, test: () => Promise<Outcome>) {
  const [outcome, setOutcome] = useState<Outcome>();
  const clear = () => setOutcome(undefined);

  const run = () =>
    action.run('test', async () => {
      clear();
      setOutcome(await test());
    });

  return { run, clear, outcome };
}
