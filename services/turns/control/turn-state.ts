// What the interface learns about turns. Events and snapshots draw their revision from one counter, so that one
// which arrives late never overwrites newer state.

import { type ActiveTurn, chat, type SettledStatus, type TurnControlSnapshot, type TurnOutcome } from '#bridge';
import { perRun } from '#platform';
import { emitChatEvent } from '#services/conversations';
import { notifyTaskChange } from '../async-events/task-changes';
import { listFollowUpsWithoutSpentImages } from '../ledger/follow-ups';
import { turnRuntimeRegistry } from '../ledger/registry';
import type { TurnRuntime } from '../ledger/runtime';
import { getActiveTurn, getLatestTurn } from '../ledger/turns';

/**
 * Shared by both events and the snapshot. A second counter for either would make their revisions
 * impossible to compare.
 */
const counter = perRun(() => ({ revision: 0 }));

export function emitTurnStarted(runtime: TurnRuntime): void {
  notifyTaskChange({ conversationId: runtime.conversationId, entityId: runtime.turnId, kind: 'turn' });
  emitChatEvent(chat.onTurnStarted, {
    ...describeActiveTurn(runtime),
    occurredAt: Date.now(),
    revision: nextTurnControlRevision(),
  });
}

/**
 * The task change is dated with completedAt, while the event's occurredAt is the moment of
 * sending. With persisted false the settlement did not reach the database, so the stored row may
 * still say running and getTurnState then reports it as orphaned.
 */
export function emitTurnSettled(
  { conversationId, turnId }: TurnRuntime,
  status: SettledStatus,
  completedAt: number,
  persisted: boolean,
): void {
  notifyTaskChange({ conversationId, entityId: turnId, kind: 'turn', occurredAt: completedAt });
  emitChatEvent(chat.onTurnSettled, {
    conversationId,
    turnId,
    status,
    completedAt,
    occurredAt: Date.now(),
    persisted,
    revision: nextTurnControlRevision(),
  });
}

/**
 * A turn counts as active only when the stored row and the runtime name the same turn. Row t1
 * without a runtime, or with runtime t2, gives activeTurn null and orphaned true; no running row
 * gives null and false. Reading draws a revision too, so a snapshot outranks the events sent
 * before it.
 */
export function getTurnState(conversationId: string): TurnControlSnapshot {
  const stored = getActiveTurn(conversationId);
  const runtime = turnRuntimeRegistry.lookupActive(conversationId);
  const activeTurn = runtime && runtime.turnId === stored?.id ? describeActiveTurn(runtime) : null;
  return {
    conversationId,
    activeTurn,
    lastOutcome: lastOutcome(conversationId),
    orphaned: stored !== null && activeTurn === null,
    followUps: listFollowUpsWithoutSpentImages(conversationId),
    observedAt: Date.now(),
    revision: nextTurnControlRevision(),
  };
}

function describeActiveTurn({ conversationId, turnId, kind, startedAt }: TurnRuntime): ActiveTurn {
  return { conversationId, turnId, kind, status: 'running', startedAt };
}

/**
 * Looks at the latest turn alone: while that one runs the answer is null, even if an earlier turn
 * has an outcome. What is read from the database is by definition persisted.
 */
function lastOutcome(conversationId: string): TurnOutcome | null {
  const turn = getLatestTurn(conversationId);
  if (!turn || turn.status === 'running') return null;
  return { turnId: turn.id, status: turn.status, completedAt: turn.completedAt, persisted: true };
}

function nextTurnControlRevision(): number {
  // Increments before it returns, so the first revision of a run is 1 and none is given out twice.
  return ++counter().revision;
}
