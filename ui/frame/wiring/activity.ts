import type { Off } from '#bridge';
import { useActivityStore } from '#ui/state';

/** A workflow starts and ends hundreds of runs a second, and one reload shows them all. */
const RELOAD_DELAY_MS = 200;

/** The dashboard cannot listen itself: a collapsed sidebar does not show it, and other views read the same lists. */
export function wireActivity(): Off[] {
  const { refreshAgents, refreshWakeups } = useActivityStore.getState();
  let reload: number | undefined;
  function reloadAgentsSoon(): void {
    reload ??= window.setTimeout(() => {
      reload = undefined;
      void refreshAgents();
    }, RELOAD_DELAY_MS);
  }
  return [
    window.api.tasks.onNotify(reloadAgentsSoon),
    window.api.loops.onFired(refreshWakeups),
    () => window.clearTimeout(reload),
  ];
}
