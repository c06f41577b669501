import { type Message, type ModelDescriptor, unexposed } from '#bridge';
import { emitChatEvent, getEffectiveMessages } from '#services/conversations';
import { maybeSpillToolResult, previewToolResult, spillThreshold } from '#services/tools';
import { type HistoryMessage, toApiToolCalls } from './api-messages';
import { compressOldestMessages } from './compress';
import { readStructuredUserContent } from './user-content';

const FALLBACK_CONTEXT_WINDOW = 128_000;

/** What a turn's model gets of the task's past, which is compressed first when it is too long. */
export function loadHistory(conversationId: string, model: ModelDescriptor): HistoryMessage[] {
  const live = compressIfTooLong(conversationId, model.contextWindow ?? FALLBACK_CONTEXT_WINDOW);
  return toHistory(conversationId, live, model);
}

/** The messages as the model gets them: with their images, and with large results spilled. */
export function toHistory(conversationId: string, live: Message[], model: ModelDescriptor): HistoryMessage[] {
  const history = withShortResults(live, (text, options) => maybeSpillToolResult(text, options).result);
  if (!model.supportsVision) return history;
  const partsById = readStructuredUserContent(conversationId);
  return history.map((message) => ({ ...message, apiUserContent: partsById.get(message.id) }));
}

function compressIfTooLong(conversationId: string, contextWindow: number): Message[] {
  const live = getEffectiveMessages(conversationId);
  try {
    const compressed = compressOldestMessages(conversationId, withShortResults(live, previewToolResult), contextWindow);
    if (!compressed) return live;
    emitChatEvent(unexposed.onChatCompressed, compressed);
  } catch (error) {
    console.error('[chat] context compression failed:', error);
  }
  return getEffectiveMessages(conversationId);
}

/** A stored result is whole. The model gets a large one as a preview, as in the turn that made it. */
function withShortResults(messages: Message[], shorten: typeof previewToolResult): Message[] {
  const thresholds = new Map<string | undefined, number>();
  const toolNames = new Map<string | undefined, string>();
  return messages.map((message) => {
    for (const call of toApiToolCalls(message.toolCalls)) toolNames.set(call.id, call.function.name);
    if (message.role !== 'tool') return message;
    const toolName = toolNames.get(message.toolCallId);
    const threshold = thresholds.get(toolName) ?? spillThreshold(toolName);
    thresholds.set(toolName, threshold);
    return { ...message, content: shorten(message.content, { threshold, ref: message.id }) };
  });
}
