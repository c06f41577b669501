import { useCallback, useEffect, useRef, useState } from 'react';
import type { TaskGraphNode } from '#bridge';
import { request, toast } from '#ui/state';

const PAGE_SIZE = 200;
/** The back end builds the graph anew for every load, and tasks that work side by side send events all the time. */
const EVENT_RELOAD_INTERVAL_MS = 2000;

/** The most recently updated tasks, kept current. `nodes` is undefined until a load has succeeded. */
export function useTaskGraph() {
  const [nodes, setNodes] = useState<TaskGraphNode[]>();
  const [failed, setFailed] = useState(false);
  const lastLoad = useRef(Promise.resolve());

  /** Waits for the load before it, so an old answer never replaces a newer one. */
  const reload = useCallback(() => {
    lastLoad.current = lastLoad.current.then(async () => {
      const answer = await request(window.api.tasks.graph({ includeKinds: ['conversation'], limit: PAGE_SIZE }));
      setFailed(!answer.success);
      if (answer.success) setNodes(answer.data.nodes);
      else toast.error(answer.error || 'Failed to load task graph');
    });
    return lastLoad.current;
  }, []);

  useEffect(() => {
    let stale = false;
    let following = false;

    async function follow(): Promise<void> {
      stale = true;
      if (following) return;
      following = true;
      while (stale) {
        stale = false;
        await reload();
        await new Promise((resolve) => setTimeout(resolve, EVENT_RELOAD_INTERVAL_MS));
      }
      following = false;
    }

    void follow();
    const { tasks, chat } = window.api;
    const disposers = [tasks.onNotify, chat.onTurnStarted, chat.onTurnSettled, chat.onAsyncEvent].map((listen) =>
      listen(follow),
    );
    return () => {
      stale = false;
      for (const dispose of disposers) dispose();
    };
  }, [reload]);

  return { nodes, failed, reload };
}
