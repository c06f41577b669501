import type { SettledStatus } from '#bridge';
import { drainPendingArtifacts, drainPendingDocuments } from '#services/conversations';
import { releaseOpenGoals } from '#services/verification';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import type { QueueDispatchRequest } from './queue-dispatch';
import { recoverPendingRuntimeSteers } from './steer-delivery';
import { emitTurnSettled } from './turn-state';

interface FinalizeTurnInput {
  runtime: TurnRuntime;
  status: SettledStatus;
  completedAt?: number;
  /** Written on the steers that the turn never took in. */
  steerRecoveryReason?: string;
  /** The turn is settled from outside. Its work is still under way, and will finalize it again when it ends. */
  stillWorking?: boolean;
  /** The queue moves on only after a completed turn that gives both `model` and `dispatchQueue`. */
  model?: string;
  activeSkillIds?: string[];
  dispatchQueue?(request: QueueDispatchRequest): void;
}

/**
 * Every turn ends here. `settled` says that this call settled the turn and stored that; a later call announces
 * nothing. It never fails because of storage.
 */
export function finalizeTurn(input: FinalizeTurnInput): { settled: boolean; recoveredFollowUps: number } {
  const { runtime, status, model, activeSkillIds } = input;
  const recoveredFollowUps = recoverSteers(runtime, input.steerRecoveryReason ?? defaultSteerReason(status));
  // Only the first time: when the work of a stopped turn ends, the goals may be those of the next.
  if (status === 'cancelled' && runtime.status === 'running') releaseOpenGoals(runtime.conversationId);
  const settled = settleAndAnnounce(runtime, status, input.completedAt ?? Date.now());
  if (!input.stillWorking) {
    // What no message has taken by now is dropped.
    drainPendingDocuments(runtime.correlationId);
    drainPendingArtifacts(runtime.correlationId);
    turnRuntimeRegistry.release(runtime);
  }
  if (settled && status === 'completed' && model) {
    input.dispatchQueue?.({ conversationId: runtime.conversationId, model, activeSkillIds });
  }
  return { settled, recoveredFollowUps };
}

function defaultSteerReason(status: SettledStatus): string {
  return `turn ${status === 'completed' ? status : `settled as ${status}`} before pending Steering was delivered`;
}

function recoverSteers(runtime: TurnRuntime, reason: string): number {
  try {
    return recoverPendingRuntimeSteers(runtime, reason);
  } catch (error) {
    console.error('[finalize-turn] pending Steer recovery failed', error);
    return 0;
  }
}

function settleAndAnnounce(runtime: TurnRuntime, status: SettledStatus, completedAt: number): boolean {
  let persisted = true;
  try {
    if (!turnRuntimeRegistry.settle(runtime, status, completedAt)) return false;
  } catch (error) {
    console.error('[finalize-turn] settlement persistence failed', error);
    persisted = false;
  }
  emitTurnSettled(runtime, status, completedAt, persisted);
  return persisted;
}
