import { randomUUID } from 'node:crypto';
import type { ApiToolCall, Message, ModelDescriptor, ModelParams } from '#bridge';
import { drainPendingArtifacts, drainPendingDocuments, type NewMessage, saveMessage } from '#services/conversations';
import type { ApiMessage, ApiTool } from '#services/providers';
import { assistantMessage, modelEchoesReasoningContent } from '../context/api-messages';
import type { TurnRuntime } from '../ledger/runtime';

export const MAX_TOOL_ROUNDS = 50;

/** What the rounds of one turn share. */
export interface RunningTurn {
  runtime: TurnRuntime;
  /** The id as the user picked it, which may be that of a retired model. */
  model: string;
  descriptor: ModelDescriptor;
  params: ModelParams;
  workspacePath: string;
  /** Appended in place, by the rounds and by steers. */
  messages: ApiMessage[];
  tools: ApiTool[];
  round: number;
  /** Of the earlier rounds that had any. */
  reasonings: string[];
  /** Sent and received in all rounds. */
  characters: number;
}

/** What the model answered in one round. */
export interface Reply {
  content: string;
  toolCalls: ApiToolCall[];
  reasoning?: string;
}

type MessageFields = Omit<NewMessage, 'id' | 'conversationId'>;

export function saveTurnMessage({ conversationId }: TurnRuntime, fields: MessageFields): Message {
  return saveMessage({ id: randomUUID(), conversationId, ...fields });
}

/** Takes what the turn's tools have made and no message carries yet. */
export function takeAttachments({ correlationId }: TurnRuntime): Pick<Message, 'documents' | 'artifacts'> {
  return { documents: drainPendingDocuments(correlationId), artifacts: drainPendingArtifacts(correlationId) };
}

export function appendReply(turn: RunningTurn, { content, toolCalls, reasoning }: Reply): void {
  const echoed = modelEchoesReasoningContent(turn.model) ? reasoning : undefined;
  turn.messages.push(assistantMessage(content, toolCalls, echoed));
}
