// The turn state of every task, and what the start and the end of a turn set off.

import type { Off, TurnSettledEvent, TurnStartedEvent } from '#bridge';
import { request } from '../request';
import { pendingSends } from './pending-sends';
import { type ChatRecord, NO_STREAM, type Slice } from './record';
import { rounds, runningFields } from './rounds';
import { noteTurnStart } from './send';
import { abandonCalls } from './tool-calls';
import {
  applyTurnSettledEvent,
  applyTurnStartedEvent,
  type ConversationFollowUpState,
  getConversationFollowUpState,
  reconcileTurnControlSnapshot,
} from './turn-state';

export interface TurnActions {
  /** Fetches a task's turn state. Of overlapping fetches only the last counts, and the others wait for it. */
  hydrateTurnControl(taskId: string): Promise<void>;
  applyTurnStarted(event: TurnStartedEvent): void;
  applyTurnSettled(event: TurnSettledEvent): void;
}

/** The latest fetch under way, by task id. */
export const turnHydrations = new Map<string, Promise<unknown>>();

const settledListeners = new Set<(event: TurnSettledEvent) => void>();

/** Calls the listener whenever a turn of any task has ended, once the store shows that. */
export function onTurnSettled(listener: (event: TurnSettledEvent) => void): Off {
  settledListeners.add(listener);
  return () => void settledListeners.delete(listener);
}

export const turnSlice: Slice<TurnActions> = (set, get) => {
  const stateOf = (taskId: string) => getConversationFollowUpState(get().turnControlByConversation, taskId);
  const isSelected = (taskId: string) => get().activeConversationId === taskId;

  /** One update: the task's entry and, while it is selected, the fields that follow it. */
  function store(taskId: string, next: ConversationFollowUpState, fields?: Partial<ChatRecord>): void {
    set({
      turnControlByConversation: { ...get().turnControlByConversation, [taskId]: next },
      ...(isSelected(taskId) && { ...runningFields(taskId, next), ...fields }),
    });
  }

  function begin(taskId: string, next: ConversationFollowUpState, fields?: Partial<ChatRecord>): void {
    const send = pendingSends.get(taskId);
    if (send) noteTurnStart(send, get);
    store(taskId, next, fields);
  }

  function end(taskId: string, next: ConversationFollowUpState): void {
    rounds.delete(taskId);
    const { toolCalls: before, toolHistoryLoading } = get();
    const toolCalls = abandonCalls(before);
    store(taskId, next, { ...NO_STREAM, ...runningFields(taskId, next), toolCalls });
    // A long ledger is megabytes, so it is read again only when a card may have missed its end.
    if (isSelected(taskId) && (toolCalls !== before || toolHistoryLoading)) void get().refreshToolHistory();
  }

  return {
    async hydrateTurnControl(taskId) {
      const fetch = request(window.api.turn.getState(taskId));
      turnHydrations.set(taskId, fetch);
      const answer = await fetch;
      if (turnHydrations.get(taskId) !== fetch) {
        while (turnHydrations.has(taskId)) await turnHydrations.get(taskId);
        return;
      }
      turnHydrations.delete(taskId);

      const current = stateOf(taskId);
      if (!answer.success) return store(taskId, { ...current, hydrationError: answer.error || 'Status unavailable' });
      // A snapshot may overtake the event that tells the same.
      const next = reconcileTurnControlSnapshot(current, answer.data);
      if (next.activeTurn?.turnId === current.activeTurn?.turnId) store(taskId, next);
      else if (next.activeTurn) begin(taskId, next);
      else end(taskId, next);
    },

    applyTurnStarted(event) {
      const { conversationId: taskId, startedAt } = event;
      const current = stateOf(taskId);
      const next = applyTurnStartedEvent(current, event);
      if (next === current) return;
      if (next.activeTurn?.turnId === current.activeTurn?.turnId) return store(taskId, next);
      rounds.delete(taskId);
      begin(taskId, next, { streamStartedAt: get().streamStartedAt ?? startedAt });
    },

    applyTurnSettled(event) {
      const next = applyTurnSettledEvent(stateOf(event.conversationId), event);
      if (next.activeTurn) store(event.conversationId, next);
      else end(event.conversationId, next);
      for (const listener of settledListeners) listener(event);
    },
  };
};
