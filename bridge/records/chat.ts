import type { TaskEvent } from './common';
import type { Message } from './conversations';
import type { InputItem, InputMetadata } from './turns';

export interface ChatSendRequest {
  /** May be blank only when there is `input`. */
  content: string;
  model: string;
  /** Absent, empty or "new" creates a task. */
  conversationId?: string;
  activeSkillIds?: string[];
  input?: InputItem[];
}

export interface ChatSendResult extends TaskEvent {
  correlationId: string;
  turnId: string;
}

export type ChatPhase = 'understanding' | 'gathering_context' | 'acting' | 'verifying' | 'done' | 'error';

export interface ChatPhaseEvent extends TaskEvent {
  phase: ChatPhase;
}

export interface ChatChunkEvent extends TaskEvent {
  content: string;
  /** The text and reasoning of this round so far are void. Either the provider begins anew, or all of it follows. */
  restart?: true;
}

/** A saved message. It does not end the turn: notes in mid-turn arrive this way too. */
export interface ChatDoneEvent extends TaskEvent {
  message: Message;
}

export interface ChatRoundCompleteEvent extends ChatDoneEvent {
  turnId: string;
}

export interface ChatErrorEvent extends TaskEvent {
  error: string;
}

/** A follow-up has become a user message. */
export interface ChatUserMessageEvent extends TaskEvent {
  turnId: string;
  followUpId: string;
  clientUserMessageId: string | null;
  targetAgentRunId: string | null;
  message: Message;
  inputMetadata: InputMetadata[];
}

export interface ChatCompressedEvent extends TaskEvent {
  summaryMessageId: string;
  compressedCount: number;
  /** A fraction: 0.62, not 62. */
  reductionPct: number;
}

/** The most characters in one item of a turn's input, be it a text or the data URL of an image. */
export const MAX_INPUT_ITEM_CHARS = 1_000_000;

/** The error of a "chat:send" that met another turn. Its message was not stored. */
export const TURN_ALREADY_ACTIVE = 'This task already has an active turn. Use Steer or Queue.';
