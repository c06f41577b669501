import { useState } from 'react';
import type { DraftOwner } from '#ui/state';

/**
 * State that is null again in every task that is opened, and that a late answer for another task cannot set.
 * The composer cannot start over with a `key`: its field would lose the focus.
 */
export function useTaskState<Value>(owner: DraftOwner): [Value | null, (value: Value | null) => void] {
  const [state, setState] = useState<{ owner: DraftOwner; value: Value | null }>({ owner, value: null });
  if (state.owner !== owner) setState({ owner, value: null });
  const set = (value: Value | null) =>
    setState((held) => (held.owner === owner && held.value !== value ? { owner, value } : held));
  return [state.owner === owner ? state.value : null, set];
}
