// Tells those who wait inside this process that something about a task has changed.

import type { Off } from '#bridge';
import { perRun } from '#platform';

export interface TaskChangeSignal {
  conversationId: string | null;
  /** The run, task, turn or follow-up that changed. */
  entityId: string;
  kind: 'agent-run' | 'fork' | 'metadata' | 'turn' | 'steer';
  occurredAt: number;
}

type Listener = (signal: TaskChangeSignal) => void;

const listeners = perRun(() => new Set<Listener>());

export function subscribeTaskChanges(listener: Listener): Off {
  listeners().add(listener);
  return () => void listeners().delete(listener);
}

/** Never fails because of a listener. */
export function notifyTaskChange(change: Omit<TaskChangeSignal, 'occurredAt'> & { occurredAt?: number }): void {
  const signal = { ...change, occurredAt: change.occurredAt ?? Date.now() };
  for (const listener of [...listeners()]) {
    try {
      listener(signal);
    } catch (error) {
      console.error('[task-changes] listener failed:', error);
    }
  }
}
