import { type Message, type ModelDescriptor, unexposed } from '#bridge';
import { ownLoopPass } from '#services/base';
import { emitChatEvent, findMessage, getEffectiveMessages } from '#services/conversations';
import { maybeSpillToolResult, spillThreshold } from '#services/tools';
import { type HistoryMessage, toApiToolCalls } from './api-messages';
import { compressOldestMessages } from './compress';
import { readStructuredUserContent } from './user-content';

const FALLBACK_CONTEXT_WINDOW = 128_000;

/** What a turn's model gets of the task's past, which is compressed first when it is too long. */
export async function loadHistory(
  conversationId: string,
  model: ModelDescriptor,
  signal?: AbortSignal,
): Promise<HistoryMessage[]> {
  const live = readLiveMessages(conversationId);
  // Reading a long task has just taken its time, and so does folding it.
  await ownLoopPass();
  // A stopped turn must not fold what the next one may be folding already.
  signal?.throwIfAborted();
  const contextWindow = model.contextWindow ?? FALLBACK_CONTEXT_WINDOW;
  return withImages(conversationId, compressIfTooLong(conversationId, live, contextWindow), model);
}

/** The same for a single reply, which compresses nothing. */
export function readHistory(conversationId: string, model: ModelDescriptor): HistoryMessage[] {
  return withImages(conversationId, readLiveMessages(conversationId), model);
}

function withImages(conversationId: string, history: Message[], model: ModelDescriptor): HistoryMessage[] {
  if (!model.supportsVision) return history;
  const partsById = readStructuredUserContent(conversationId);
  return history.map((message) => ({ ...message, apiUserContent: partsById.get(message.id) }));
}

function compressIfTooLong(conversationId: string, live: Message[], contextWindow: number): Message[] {
  try {
    const compressed = compressOldestMessages(conversationId, live, contextWindow);
    if (!compressed) return live;
    emitChatEvent(unexposed.onChatCompressed, compressed);
    const summary = findMessage(conversationId, compressed.summaryMessageId);
    // What was folded stood first. Reading the rest again would take as long as before.
    if (summary) return [summary, ...live.slice(compressed.compressedCount)];
  } catch (error) {
    console.error('[chat] context compression failed:', error);
  }
  return readLiveMessages(conversationId);
}

/** A stored result is whole. The model gets a large one as a preview, as in the turn that made it. */
function readLiveMessages(conversationId: string): Message[] {
  const thresholds = new Map<string | undefined, number>();
  const toolNames = new Map<string | undefined, string>();
  return getEffectiveMessages(conversationId, (message) => {
    for (const call of toApiToolCalls(message.toolCalls)) toolNames.set(call.id, call.function.name);
    if (message.role !== 'tool') return message;
    const toolName = toolNames.get(message.toolCallId);
    const threshold = thresholds.get(toolName) ?? spillThreshold(toolName);
    thresholds.set(toolName, threshold);
    return { ...message, content: maybeSpillToolResult(message.content, { threshold, ref: message.id }).result };
  });
}
