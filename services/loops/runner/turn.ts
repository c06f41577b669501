// The turn of an iteration, and the three ways to cut it short: a stop, a quit and the watchdog.

import { randomUUID } from 'node:crypto';
import type { Loop } from '#bridge';
import { perRun } from '#platform';
import { errorMessage, untilAborted } from '#services/base';
import { saveMessage } from '#services/conversations';
import { unlockTools } from '#services/tools';
import { estimateTokens, runHeadlessTurn } from '#services/turns';
import { modelOfTask } from '../config';
import { loopTools } from '../tools/loop-tools';

export const ITERATION_TIMEOUT_MS = 600_000;

const STOPPED = new Error('iteration aborted');
const QUITTING = new Error('iteration aborted');
const TIMED_OUT = new Error(`iteration timed out after ${ITERATION_TIMEOUT_MS} ms`);

export interface TurnEnd {
  status: 'done' | 'error' | 'timeout';
  /** A turn that fails is charged for its prompt alone. */
  tokens: number;
  error?: string;
  cutByQuit?: boolean;
}

/** By loop id. */
const running = perRun(() => new Map<string, AbortController>());

/**
 * Never rejects, and does not wait for a turn that was aborted. The turn is registered before the first `await`,
 * so a task that the caller has just found idle still is.
 */
export async function runIterationTurn(loop: Loop, promptBody: string): Promise<TurnEnd> {
  const { conversationId } = loop;
  const controller = new AbortController();
  const { signal } = controller;
  const watchdog = setTimeout(() => controller.abort(TIMED_OUT), ITERATION_TIMEOUT_MS);
  running().set(loop.id, controller);
  try {
    const model = loop.model || modelOfTask(conversationId);
    const toolNames = loopTools.map(({ descriptor }) => descriptor.name);
    unlockTools(conversationId, toolNames);
    saveMessage({ id: randomUUID(), conversationId, role: 'user', content: promptBody });
    const turn = await untilAborted(runHeadlessTurn({ conversationId, model, promptBody, signal }), signal);
    return { status: 'done', tokens: turn.tokensEstimate };
  } catch (error) {
    return {
      status: error === TIMED_OUT ? 'timeout' : 'error',
      tokens: estimateTokens(promptBody.length),
      error: errorMessage(error),
      cutByQuit: error === QUITTING,
    };
  } finally {
    clearTimeout(watchdog);
    running().delete(loop.id);
  }
}

/** For a pause or a stop: the item of the iteration under way, if any, fails. */
export function abortLoopIteration(loopId: string): void {
  running().get(loopId)?.abort(STOPPED);
}

/** For a quit: the items go back into their backlogs. */
export function abortAllLoopIterations(): void {
  for (const controller of running().values()) controller.abort(QUITTING);
}
