// The one operation that turns a stored task into model work, for messages, queued follow-ups and loops alike.

import { randomUUID } from 'node:crypto';
import type { Message, SettledStatus, TurnKind } from '#bridge';
import { fireHooks } from '#services/tools';
import { beginWorldModelTurn } from '#services/verification';
import { estimateTokens } from '../context/compress';
import { finalizeTurn } from '../control/finalize';
import { dispatchNextQueuedFollowUp, type QueueDispatchRequest } from '../control/queue-dispatch';
import { emitTurnStarted } from '../control/turn-state';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import { emitPhase } from '../pipeline/phase';
import { runRounds } from '../rounds/rounds';
import { prepareTurn, type TurnRequest } from './prepare-turn';
import { endStatusOf, keepFinishedWork, leaveGhostReplyNotice } from './unanswered';

interface HeadlessTurnInput extends TurnRequest {
  /** A turn that the caller has started. Without one, the turn starts its own. */
  runtime?: TurnRuntime;
  correlationId?: string;
  turnKind?: TurnKind;
  /** Stops the turn from outside, as a loop's time-out does. */
  signal?: AbortSignal;
}

/** The user's message must be stored already. The turn is settled by the time this resolves or rejects. */
export async function runHeadlessTurn(input: HeadlessTurnInput): Promise<{ message: Message; tokensEstimate: number }> {
  const { conversationId, model, activeSkillIds, promptBody = '' } = input;
  const runtime = input.runtime ?? startTurn(conversationId, input.correlationId ?? randomUUID(), input.turnKind);
  if (runtime.conversationId !== conversationId) {
    throw new Error('turn-runtime: runtime conversation does not match headless turn input');
  }
  const unlink = input.signal && runtime.linkAbortSignal(input.signal);
  let status: SettledStatus = 'completed';
  try {
    runtime.signal.throwIfAborted();
    emitPhase(conversationId, 'understanding');
    beginWorldModelTurn(conversationId);
    void fireHooks('promptSubmit', { conversationId, promptBody });
    const turn = await prepareTurn(input, runtime);
    const message = await runRounds(turn);
    if (runtime.signal.aborted) status = 'cancelled';
    return { message, tokensEstimate: estimateTokens(turn.characters) };
  } catch (error) {
    status = endStatusOf(runtime, error);
    if (status === 'failed') leaveGhostReplyNotice(runtime, error);
    keepFinishedWork(runtime, model);
    throw error instanceof Error ? error : new Error(String(error));
  } finally {
    unlink?.();
    finalizeTurn({ runtime, status, model, activeSkillIds, dispatchQueue: dispatchQueuedFollowUpAfterCompletedTurn });
  }
}

export function startTurn(conversationId: string, correlationId: string, kind?: TurnKind): TurnRuntime {
  const runtime = turnRuntimeRegistry.register({ conversationId, correlationId, kind });
  emitTurnStarted(runtime);
  return runtime;
}

export function dispatchQueuedFollowUpAfterCompletedTurn(request: QueueDispatchRequest): void {
  dispatchNextQueuedFollowUp(request, {
    runTurn: runHeadlessTurn,
    settleTurn: (runtime, status) => finalizeTurn({ runtime, status }),
  }).catch((error) => console.error('[chat] queued follow-up scheduling failed:', error));
}
