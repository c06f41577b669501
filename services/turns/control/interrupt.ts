import { setTimeout as sleep } from 'node:timers/promises';
import { type InterruptRequest, type InterruptResult, USER_INTERRUPT } from '#bridge';
import { isRecord } from '#services/base';
import { recordEvent } from '#services/event-log';
import { invalidInput, requireId, unknownKey } from '../ledger/refusal';
import { turnRuntimeRegistry } from '../ledger/registry';
import { finalizeTurn } from './finalize';

/** Work that ignores its signal must not keep a task from being deleted. */
const STOP_WAIT_MS = 3000;

/**
 * Settles the expected turn as cancelled, at once, or throws a `Refusal`. The turn's work notices its signal later
 * and saves what it has. The queue stays as it is, and so do terminals and background shells.
 */
export function interruptTurn(request: InterruptRequest): InterruptResult {
  const { conversationId, expectedTurnId } = validateInterruptTurnRequest(request);
  const runtime = turnRuntimeRegistry.lookupExpected(conversationId, expectedTurnId, 'interrupt');
  const { turnId, correlationId, startedAt } = runtime;
  const interruptedAt = Date.now();
  runtime.abort(USER_INTERRUPT);
  const { settled: persisted, recoveredFollowUps } = finalizeTurn({
    runtime,
    status: 'cancelled',
    completedAt: interruptedAt,
    steerRecoveryReason: 'turn interrupted before pending Steering was delivered',
    stillWorking: true,
  });
  recordEvent({
    type: 'turn.interrupted',
    actorKind: 'user',
    severity: 'warning',
    conversationId,
    correlationId,
    entityKind: 'turn',
    entityId: turnId,
    payload: {
      disposition: 'interrupted',
      expectedTurnId,
      activeTurnId: turnId,
      interruptedAt,
      elapsedMs: Math.max(0, interruptedAt - startedAt),
      recoveredFollowUps,
      persisted,
    },
  });
  return { turnId, status: 'cancelled', recoveredFollowUps, persisted };
}

/** Interrupts whichever turn the task is running. Null when there is none. */
export function interruptActiveTurn(conversationId: string): InterruptResult | null {
  const runtime = turnRuntimeRegistry.lookupActive(conversationId);
  return runtime && interruptTurn({ conversationId, expectedTurnId: runtime.turnId });
}

/** Interrupts the task's turn and waits for its work to end; likewise for a turn that starts meanwhile. */
export async function stopRunningTurn(conversationId: string): Promise<void> {
  do {
    interruptActiveTurn(conversationId);
    await Promise.race([turnRuntimeRegistry.whenIdle(conversationId), sleep(STOP_WAIT_MS, undefined, { ref: false })]);
  } while (turnRuntimeRegistry.lookupActive(conversationId));
}

function validateInterruptTurnRequest(raw: unknown): InterruptRequest {
  if (!isRecord(raw)) throw invalidInput('interrupt request must be an object');
  const field = unknownKey(raw, ['conversationId', 'expectedTurnId']);
  if (field !== undefined) throw invalidInput(`unsupported interrupt field: ${field}`, field);
  return {
    conversationId: requireId(raw.conversationId, 'conversationId'),
    expectedTurnId: requireId(raw.expectedTurnId, 'expectedTurnId', 'interrupt requires expectedTurnId'),
  };
}
