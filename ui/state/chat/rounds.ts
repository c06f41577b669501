// The text of the current round of every running task. It is kept outside the store: a chunk of a task that is not
// on screen wakes nobody, and whoever returns to that task finds the answer from its beginning.

import { waitingSend } from './pending-sends';
import type { ChatRecord } from './record';
import type { ConversationFollowUpState } from './turn-state';

export type RoundText = Pick<ChatRecord, 'streamingContent' | 'streamingReasoning'>;

/** By task id. */
export const rounds = new Map<string, RoundText>();

export function roundOf(taskId: string): RoundText {
  return rounds.get(taskId) ?? { streamingContent: '', streamingReasoning: '' };
}

/** The fields that follow from a task's turn state, for the time that it is selected. */
export function runningFields(taskId: string, { activeTurn, followUps }: ConversationFollowUpState) {
  const streamStartedAt = activeTurn?.startedAt ?? waitingSend(taskId)?.message.timestamp ?? null;
  return { activeTurn, followUps, isStreaming: streamStartedAt !== null, streamStartedAt, ...roundOf(taskId) };
}
