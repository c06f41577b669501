import { randomUUID } from 'node:crypto';
import type { FollowUp, SettledStatus } from '#bridge';
import { errorMessage } from '#services/base';
import { listQueuedFollowUps, transitionFollowUp } from '../ledger/follow-ups';
import { TurnStillRunningError, turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import { recordFollowUpAuditEvent } from './audit';
import { ImagesUnsupportedError, type PreparedTurnInput } from './prepare-input';
import { deliverSteer, rejectFollowUp, rejectSteer } from './steer-delivery';
import { emitTurnStarted } from './turn-state';

const PREPARATION_REJECTION_MESSAGE =
  'Queued follow-up input could not be prepared. Reattach any unavailable input and retry.';

/** A queued follow-up runs with the model and the skills of the turn that has just completed. */
export interface QueueDispatchRequest {
  conversationId: string;
  model: string;
  activeSkillIds?: string[];
}

/** A turn that is registered and announced, and whose user message is stored. */
export interface QueuedTurn extends Required<QueueDispatchRequest> {
  promptBody: string;
  runtime: TurnRuntime;
  injectedUserMessage: { messageId: string; apiMessage: PreparedTurnInput['apiMessage'] };
}

interface TurnDriver {
  /** Runs the turn and finalizes it. */
  runTurn(turn: QueuedTurn): Promise<unknown>;
  /** Finalizes a turn that never came to run. */
  settleTurn(runtime: TurnRuntime, status: SettledStatus): unknown;
}

/**
 * Makes the head of the queue the task's next turn, and resolves when that has run. The turn is registered before
 * the first `await`, so that no other message gets in between two turns of a queue.
 */
export async function dispatchNextQueuedFollowUp(request: QueueDispatchRequest, driver: TurnDriver): Promise<void> {
  const { conversationId, model, activeSkillIds = [] } = request;
  const [followUp] = listQueuedFollowUps(conversationId);
  const runtime = followUp && registerTurn(followUp);
  if (!runtime) return;
  emitTurnStarted(runtime);
  const opening = await openTurn(followUp, runtime, model);
  if (opening) await driver.runTurn({ conversationId, model, activeSkillIds, runtime, ...opening });
  else driver.settleTurn(runtime, runtime.signal.aborted ? 'cancelled' : 'failed');
}

function registerTurn({ id, conversationId }: FollowUp): TurnRuntime | undefined {
  try {
    return turnRuntimeRegistry.register({ conversationId, correlationId: randomUUID() });
  } catch (error) {
    console.error('[queue] queued follow-up register failed', error);
    const message =
      error instanceof TurnStillRunningError
        ? 'Turn still running; queued follow-up was not started.'
        : `register conflict: ${errorMessage(error)}`;
    tryToReject(() => rejectFollowUp(id, message));
    return undefined;
  }
}

/** Delivers the follow-up as the turn's user message, the way a steer is delivered. Undefined when that fails. */
async function openTurn({ id, input }: FollowUp, runtime: TurnRuntime, model: string) {
  const { turnId, correlationId } = runtime;
  const steer = { followUpId: id, input, targetAgentRunId: null };
  try {
    recordFollowUpAuditEvent(transitionFollowUp(id, { status: 'accepted', turnId }), 'accepted', { correlationId });
    runtime.enqueueSteer(steer);
    const { messageId, apiMessage, displayContent } = await deliverSteer(runtime, steer, model);
    return { promptBody: displayContent, injectedUserMessage: { messageId, apiMessage } };
  } catch (error) {
    if (!runtime.signal.aborted) console.error('[queue] queued follow-up dispatch failed', error);
    const message = error instanceof ImagesUnsupportedError ? error.message : PREPARATION_REJECTION_MESSAGE;
    tryToReject(() => rejectSteer(runtime, steer, message));
    return undefined;
  }
}

function tryToReject(reject: () => void): void {
  try {
    reject();
  } catch (error) {
    console.error('[queue] failed to persist queued follow-up rejection', error);
  }
}
