// How a steer leaves its turn's inbox: delivered to the model, rejected, or recovered as a draft. It stays there
// until that end is stored, so a turn that is stopped while an image loads still finds it and gives it back.

import { randomUUID } from 'node:crypto';
import { chat } from '#bridge';
import { errorMessage, untilAborted } from '#services/base';
import { emitChatEvent, saveMessage } from '#services/conversations';
import { transaction } from '#services/db';
import type { ApiMessage } from '#services/providers';
import { releaseOpenGoals } from '#services/verification';
import { transitionFollowUp } from '../ledger/follow-ups';
import type { PendingSteer, SteerTarget, TurnRuntime } from '../ledger/runtime';
import { recordFollowUpAuditEvent } from './audit';
import { type PreparedTurnInput, prepareSteerInput } from './prepare-input';

/**
 * Stores the steers that wait for the target as user messages and appends them to `messages`, in the order of their
 * arrival. Steers that arrive while an image loads are taken too. Fails only when not even a rejection can be stored.
 */
export async function consumeSteersAtBoundary(
  runtime: TurnRuntime,
  messages: ApiMessage[],
  model: string,
  target: SteerTarget = null,
): Promise<{ delivered: number; rejected: number }> {
  const counts = { delivered: 0, rejected: 0 };
  while (runtime.status === 'running' && !runtime.signal.aborted) {
    const [steer] = runtime.steersFor(target);
    if (!steer) break;
    try {
      messages.push((await deliverSteer(runtime, steer, model)).apiMessage);
      counts.delivered++;
      // The goals came from a request that the user has now changed.
      releaseOpenGoals(runtime.conversationId);
    } catch (error) {
      if (rejectSteer(runtime, steer, errorMessage(error) || 'Steer delivery failed')) counts.rejected++;
    }
  }
  return counts;
}

/** Stores the steer as a user message and marks it delivered, both or neither, and tells the interface. */
export async function deliverSteer(
  runtime: TurnRuntime,
  { followUpId, input }: PendingSteer,
  model: string,
): Promise<PreparedTurnInput & { messageId: string }> {
  const { conversationId, turnId, correlationId, signal } = runtime;
  const prepared = await untilAborted(prepareSteerInput(input, model), signal);
  signal.throwIfAborted();
  const { displayContent: content, inputMetadata } = prepared;
  const { message, followUp } = transaction(() => ({
    message: saveMessage({ id: randomUUID(), conversationId, role: 'user', content, model }),
    followUp: transitionFollowUp(followUpId, { status: 'delivered', turnId }),
  }));
  runtime.removeSteer(followUpId);
  recordFollowUpAuditEvent(followUp, 'delivered', { correlationId });
  const { clientUserMessageId, targetAgentRunId } = followUp;
  emitChatEvent(chat.onUserMessage, {
    conversationId,
    turnId,
    followUpId,
    clientUserMessageId,
    targetAgentRunId,
    message,
    inputMetadata,
  });
  return { ...prepared, messageId: message.id };
}

/** False when the steer is not at fault: its turn was stopped, or has given it back already. */
export function rejectSteer(runtime: TurnRuntime, { followUpId }: PendingSteer, message: string): boolean {
  if (runtime.signal.aborted || !runtime.pendingSteers.some((steer) => steer.followUpId === followUpId)) return false;
  rejectFollowUp(followUpId, message, runtime.correlationId);
  runtime.removeSteer(followUpId);
  return true;
}

/** Leaves the follow-up to the user as a draft. */
export function rejectFollowUp(followUpId: string, rejectionMessage: string, correlationId?: string): void {
  const rejection = { status: 'rejected', rejectionReason: 'invalidInput', rejectionMessage } as const;
  recordFollowUpAuditEvent(transitionFollowUp(followUpId, rejection), 'rejected', { correlationId });
}

/** For a turn that ends. Answers how many steers were waiting. */
export function recoverPendingRuntimeSteers(runtime: TurnRuntime, reason: string): number {
  return recoverSteers(runtime, [...runtime.pendingSteers], reason);
}

/** For a sub-agent that fails. Answers how many steers were waiting for it. */
export function recoverTargetSteers(runtime: TurnRuntime, agentRunId: string, reason: string): number {
  return recoverSteers(runtime, runtime.steersFor(agentRunId), reason);
}

function recoverSteers(runtime: TurnRuntime, steers: PendingSteer[], recoveryReason: string): number {
  for (const { followUpId } of steers) {
    const recovered = transitionFollowUp(followUpId, { status: 'recovered', recoveryReason });
    runtime.removeSteer(followUpId);
    recordFollowUpAuditEvent(recovered, 'recovered', { correlationId: runtime.correlationId });
  }
  return steers.length;
}
