// How a steer leaves its turn's inbox: delivered to the model, rejected, or recovered as a draft.

import { errorMessage } from '#services/base';
import type { ApiMessage } from '#services/providers';
import { transitionFollowUp } from '../ledger/follow-ups';
import type { PendingSteer, SteerTarget, TurnRuntime } from '../ledger/runtime';
import { recordFollowUpAuditEvent } from './audit';
import { deliverFollowUp, rejectFollowUp } from './outcomes';
import { prepareSteerInput } from './prepare-input';

/**
 * Stores the steers that wait for the target as user messages and appends them to `messages`, in the order of their
 * arrival. Steers that arrive while an image loads are taken too.
 */
export async function consumeSteersAtBoundary(
  runtime: TurnRuntime,
  messages: ApiMessage[],
  model: string,
  target: SteerTarget = null,
): Promise<{ delivered: number; rejected: number }> {
  const counts = { delivered: 0, rejected: 0 };
  while (runtime.status === 'running') {
    const batch = runtime.drainSteers(target);
    if (batch.length === 0) break;
    for (const [index, steer] of batch.entries()) {
      try {
        counts[await deliverSteer(runtime, steer, messages, model)]++;
      } catch (error) {
        runtime.restoreSteers(batch.slice(index));
        throw error;
      }
    }
  }
  return counts;
}

/** Fails only when not even the rejection can be stored. */
async function deliverSteer(runtime: TurnRuntime, steer: PendingSteer, messages: ApiMessage[], model: string) {
  try {
    const prepared = await prepareSteerInput(steer.input, model);
    deliverFollowUp(steer.followUpId, runtime, prepared, model);
    messages.push(prepared.apiMessage);
    return 'delivered';
  } catch (error) {
    rejectFollowUp(steer.followUpId, errorMessage(error) || 'Steer delivery failed', runtime.correlationId);
    return 'rejected';
  }
}

/** For a turn that ends. Answers how many steers were waiting. */
export function recoverPendingRuntimeSteers(runtime: TurnRuntime, reason: string): number {
  return recoverSteers(runtime, runtime.drainAllSteers(), reason);
}

/** For a sub-agent that fails. Answers how many steers were waiting for it. */
export function recoverTargetSteers(runtime: TurnRuntime, agentRunId: string, reason: string): number {
  return recoverSteers(runtime, runtime.drainSteers(agentRunId), reason);
}

function recoverSteers(runtime: TurnRuntime, steers: PendingSteer[], recoveryReason: string): number {
  for (const [index, { followUpId }] of steers.entries()) {
    try {
      const recovered = transitionFollowUp(followUpId, { status: 'recovered', recoveryReason });
      recordFollowUpAuditEvent(recovered, 'recovered', { correlationId: runtime.correlationId });
    } catch (error) {
      runtime.restoreSteers(steers.slice(index));
      throw error;
    }
  }
  return steers.length;
}
