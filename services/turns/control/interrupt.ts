import { type InterruptRequest, type InterruptResult, USER_INTERRUPT } from '#bridge';
import { perRun } from '#platform';
import { isRecord, untilAborted } from '#services/base';
import { recordEvent } from '#services/event-log';
import { invalidInput, requireId, unknownKey } from '../ledger/refusal';
import { turnRuntimeRegistry } from '../ledger/registry';
import { finalizeTurn } from './finalize';

/** The messages that have no turn yet, each with its task. Stop must reach them too. */
const waitingSends = perRun(() => new Map<AbortController, string>());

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

/** Stops whichever turn the task is running, and the messages that wait to become one. Null when no turn ran. */
export function cancelChat(conversationId: string): InterruptResult | null {
  for (const [send, task] of waitingSends()) if (task === conversationId) send.abort(USER_INTERRUPT);
  const runtime = turnRuntimeRegistry.lookupActive(conversationId);
  return runtime && interruptTurn({ conversationId, expectedTurnId: runtime.turnId });
}

/** Interrupts the task's turn and waits for its work to end; likewise for a turn that starts meanwhile. */
export async function stopRunningTurn(conversationId: string): Promise<void> {
  do {
    cancelChat(conversationId);
    await turnRuntimeRegistry.whenIdle(conversationId);
  } while (turnRuntimeRegistry.lookupActive(conversationId));
}

/** For what comes before a turn. It fails at once when the task is stopped. */
export async function whileStoppable<T>(conversationId: string, work: (stop: AbortSignal) => Promise<T>): Promise<T> {
  const send = new AbortController();
  waitingSends().set(send, conversationId);
  try {
    return await untilAborted(work(send.signal), send.signal);
  } finally {
    waitingSends().delete(send);
  }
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
