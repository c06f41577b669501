import type { Off } from '#bridge';
import { useActivityStore } from '#ui/state';

/** The dashboard cannot listen itself: a collapsed sidebar does not show it, and other views read the same lists. */
export function wireActivity(): Off[] {
  const { refreshAgents, refreshWakeups } = useActivityStore.getState();
  return [window.api.tasks.onNotify(refreshAgents), window.api.loops.onFired(refreshWakeups)];
}
