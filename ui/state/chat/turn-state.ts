// Events and snapshots about a task's turn may arrive in any order. They draw their revision from one counter of the
// back end, and the state only ever moves to a higher one.

import type {
  ActiveTurn,
  FollowUp,
  TurnControlSnapshot,
  TurnOutcome,
  TurnSettledEvent,
  TurnStartedEvent,
} from '#bridge';

export interface ConversationFollowUpState {
  activeTurn: ActiveTurn | null;
  lastOutcome: TurnOutcome | null;
  /** A turn is stored as running, but nothing runs it. */
  orphaned: boolean;
  /** Why the last fetch of this state failed. */
  hydrationError: string | null;
  /** In every status, oldest first. */
  followUps: FollowUp[];
  observedAt: number;
  revision: number;
}

type State = ConversationFollowUpState;

export const EMPTY_CONVERSATION_FOLLOW_UP_STATE: State = Object.freeze({
  activeTurn: null,
  lastOutcome: null,
  orphaned: false,
  hydrationError: null,
  followUps: [],
  observedAt: 0,
  revision: 0,
});

export function getConversationFollowUpState(states: Record<string, State>, taskId: string): State {
  return states[taskId] ?? EMPTY_CONVERSATION_FOLLOW_UP_STATE;
}

export function reconcileTurnControlSnapshot(current: State | undefined, snapshot: TurnControlSnapshot): State {
  if (current && current.revision >= snapshot.revision) return current;
  const { activeTurn, lastOutcome, orphaned, followUps, observedAt, revision } = snapshot;
  return { activeTurn, lastOutcome, orphaned, hydrationError: null, followUps, observedAt, revision };
}

export function applyTurnStartedEvent(current: State | undefined, event: TurnStartedEvent): State {
  const { conversationId, turnId, kind, startedAt } = event;
  return advance(current, event, (running) =>
    running && running.turnId !== turnId && running.startedAt > startedAt
      ? undefined
      : { activeTurn: { conversationId, turnId, kind, status: 'running', startedAt }, lastOutcome: null },
  );
}

export function applyTurnSettledEvent(current: State | undefined, event: TurnSettledEvent): State {
  const { turnId, status, completedAt, persisted } = event;
  return advance(current, event, (running) =>
    running && running.turnId !== turnId
      ? undefined
      : { activeTurn: null, lastOutcome: { turnId, status, completedAt, persisted } },
  );
}

/** `change` answers nothing for the event of an older turn than the running one, which only moves the revision. */
function advance(
  current = EMPTY_CONVERSATION_FOLLOW_UP_STATE,
  { occurredAt, revision }: { occurredAt: number; revision: number },
  change: (running: ActiveTurn | null) => Pick<State, 'activeTurn' | 'lastOutcome'> | undefined,
): State {
  if (revision <= current.revision) return current;
  const seen = { ...current, observedAt: occurredAt, revision };
  const turn = change(current.activeTurn);
  return turn ? { ...seen, ...turn, orphaned: false, hydrationError: null } : seen;
}

/** The ids of all queued follow-ups, with one of them a place up (-1) or down where there is room. */
export function moveQueuedFollowUp(queued: FollowUp[], id: string, direction: -1 | 1): string[] {
  const ids = queued.toSorted((a, b) => (a.position ?? 0) - (b.position ?? 0)).map((followUp) => followUp.id);
  const from = ids.indexOf(id);
  const neighbour = ids[from + direction];
  return from < 0 || neighbour === undefined ? ids : ids.with(from, neighbour).with(from + direction, id);
}
