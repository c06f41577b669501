// The turns that answer wake-ups run one after another, over all tasks.

import { perRun } from '#platform';
import { withinLimit } from '#services/base';
import { getConversation } from '#services/conversations';
import { runHeadlessTurn, turnRuntimeRegistry } from '#services/turns';
import { modelOfTask } from '../config';

/** A turn may wait for an approval all night. It is left to wait, but the other tasks are not. */
const TURN_WAIT_MS = 600_000;

const queue = perRun(() => ({
  /** The latest prompt of each waiting task, in the order in which the tasks came. */
  prompts: new Map<string, string>(),
  draining: null as Promise<void> | null,
}));

export function queueWakeupTurn(conversationId: string, prompt: string): void {
  queue().prompts.set(conversationId, prompt);
}

/** A task that is busy when its time comes stays queued for a later call. */
export function startQueuedTurns(): void {
  const state = queue();
  if (state.draining || state.prompts.size === 0) return;
  state.draining = drain(state.prompts).finally(() => {
    state.draining = null;
  });
}

export function getInFlightWakeupWork(): Promise<void> | null {
  return queue().draining;
}

/** Walking a map also reaches the entries that are added on the way. */
async function drain(prompts: Map<string, string>): Promise<void> {
  for (const [conversationId, prompt] of prompts) {
    if (turnRuntimeRegistry.lookupActive(conversationId)) continue;
    prompts.delete(conversationId);
    await withinLimit(TURN_WAIT_MS, undefined, () => runTurn(conversationId, prompt)).catch(() => {});
  }
}

async function runTurn(conversationId: string, promptBody: string): Promise<void> {
  try {
    if (!getConversation(conversationId)) return;
    await runHeadlessTurn({ conversationId, model: modelOfTask(conversationId), promptBody });
  } catch (error) {
    console.error('[loops] wake-up turn failed:', error);
  }
}
