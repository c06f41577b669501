// What the status line shows. Some of it is polled, and only while the line is mounted.

import { useCallback, useEffect, useMemo, useState } from 'react';
import { DEFAULT_STATUSLINE_CONFIG, type Off } from '#bridge';
import { request, useChatStore, useModelStore, useRagStore, useWorkflowsStore } from '#ui/state';

/** Undefined keeps the last value. */
type Reader<Value> = () => Promise<Value | undefined>;

/**
 * Derived from the hook, so a fact added there reaches the slot functions without a second
 * declaration.
 */
export type StatusFacts = ReturnType<typeof useStatusFacts>;

export function useStatusFacts() {
  // Read once per mount, as no interval is given. The defaults stand in until the answer arrives,
  // and stay if it fails.
  const config = usePolled(readConfig) ?? DEFAULT_STATUSLINE_CONFIG;
  const conversationId = useChatStore((state) => state.activeConversationId ?? undefined);
  const messages = useChatStore((state) => state.messages);

  // The branch is requested when the user's own configuration lists it; with the default one, no
  // review call is made.
  const showsBranch = config.source === 'user' && config.slots.includes('branch');
  // usePolled starts over whenever its reader changes, so the reader must keep its identity
  // between renders. A failure answers null and not undefined, which clears the branch instead of
  // leaving the previous task's on display.
  const readBranch = useCallback(async () => {
    if (!showsBranch) return null;
    const answer = await request(window.api.review.status({ conversationId }));
    return answer.success ? answer.data.branch : null;
  }, [showsBranch, conversationId]);

  return {
    config,
    model: useModelStore(({ models, activeModel }) => models.find(({ id }) => id === activeModel)),
    spent: useMemo(() => messages.reduce((sum, { content }) => sum + Math.ceil(content.length / 4), 0), [messages]),
    workflow: useWorkflowsStore(({ runs }) => runs.find(({ status }) => status === 'running')),
    collections: useRagStore(({ collections }) => collections.length),
    branch: usePolled(readBranch, 30_000),
    savedToday: usePolled(readSavedToday, 30_000),
    wakeups: usePolled(readWakeups, 10_000, window.api.loops.onFired),
    loops: usePolled(readLoops, 10_000, window.api.loops.onLoopEvent) ?? [],
  };
}

/**
 * Reads at once, then at the interval and on every event, if those are given. Both functions must
 * be stable references: an inline one would tear down and restart the polling on each render.
 */
function usePolled<Value>(read: Reader<Value>, intervalMs?: number, onChange?: (listener: () => void) => Off) {
  const [value, setValue] = useState<Value>();
  useEffect(() => {
    let isCurrent = true;
    async function refresh(): Promise<void> {
      const fresh = await read();
      // An answer that arrives after unmounting, or after the reader was replaced, is dropped.
      if (isCurrent && fresh !== undefined) setValue(fresh);
    }
    void refresh();
    const timer = intervalMs && setInterval(refresh, intervalMs);
    const off = onChange?.(refresh);
    return () => {
      isCurrent = false;
      // Without an interval the timer is undefined, which clearInterval ignores.
      clearInterval(timer);
      off?.();
    };
  }, [read, intervalMs, onChange]);
  return value;
}

async function readConfig() {
  const answer = await request(window.api.statusline.get());
  return answer.success ? answer.data : undefined;
}

async function readSavedToday() {
  const answer = await request(window.api.snip.stats());
  // The last point of the series is taken as today's, and an empty series counts as 0. A failed
  // request keeps the previous figure.
  return answer.success ? (answer.data.sparkline.at(-1) ?? 0) : undefined;
}

async function readWakeups() {
  const answer = await request(window.api.loops.list({ status: 'pending', limit: 200 }));
  // The count is the length of the answer, which the request limits to 200.
  return answer.success ? answer.data.length : undefined;
}

async function readLoops() {
  const answer = await request(window.api.loops.listLoops({ status: 'running', limit: 50 }));
  return answer.success ? answer.data : undefined;
}
