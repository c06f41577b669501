import type { ApiToolCall, Message } from '#bridge';
import { listOf } from '#services/base';
import { type ApiContentPart, type ApiMessage, resolveModel } from '#services/providers';
import { readSetting } from '#services/settings';

/** These want their past reasoning in a field of its own. Other providers refuse a request that has the field. */
const REASONING_ECHO_MODELS = ['deepseek-v4-pro', 'deepseek-v4-flash'];

export type HistoryMessage = Message & { apiUserContent?: ApiContentPart[] };

/**
 * The history as providers take it. Tool calls go out only together with all their results, which follow them
 * directly even when a marker or a steer was stored in between.
 */
export function buildApiMessagesFromStoredMessages(
  systemPrompt: string,
  history: HistoryMessage[],
  modelId: string,
): ApiMessage[] {
  const echoes = modelEchoesReasoningContent(modelId);
  const inlinesReasoning = !echoes && readSetting('includePastReasoningInContext');

  const messages = history.flatMap((row, index): ApiMessage[] => {
    if (row.role === 'tool') return [];
    if (row.role !== 'assistant') return [{ role: row.role, content: row.apiUserContent ?? row.content }];

    const calls = toApiToolCalls(row.toolCalls);
    const content = inlinesReasoning ? reasoningRehydratedContent(row.content, row.reasoning) : row.content;
    const reply = assistantMessage(content, calls, echoes ? row.reasoning : undefined);
    const results = findResults(history, index, calls);
    return results ? [reply, ...results] : [];
  });
  return [{ role: 'system', content: systemPrompt }, ...messages];
}

export function assistantMessage(content: string, calls: ApiToolCall[], echoedReasoning?: string): ApiMessage {
  return {
    role: 'assistant',
    ...(calls.length > 0 ? { content: content || null, tool_calls: calls } : { content }),
    ...(echoedReasoning && { reasoning_content: echoedReasoning }),
  };
}

export function modelEchoesReasoningContent(modelId: string): boolean {
  return REASONING_ECHO_MODELS.includes(resolveModel(modelId).id);
}

/** The calls of a stored message that can be sent. */
export function toApiToolCalls(stored: unknown): ApiToolCall[] {
  return (listOf(stored) as (Partial<ApiToolCall> | null)[]).filter(
    (call): call is ApiToolCall =>
      call?.type === 'function' &&
      typeof call.id === 'string' &&
      call.id.trim() !== '' &&
      typeof call.function?.name === 'string' &&
      typeof call.function.arguments === 'string',
  );
}

/** Looks as far as the next message with calls. Null when a result is missing. */
function findResults(history: Message[], replyIndex: number, calls: ApiToolCall[]): ApiMessage[] | null {
  const unanswered = new Set<string | undefined>(calls.map((call) => call.id));
  const results: ApiMessage[] = [];
  for (let index = replyIndex + 1; unanswered.size > 0; index++) {
    const row = history[index];
    if (!row || row.toolCalls?.length) return null;
    if (row.role === 'tool' && unanswered.delete(row.toolCallId)) {
      results.push({ role: 'tool', content: row.content, tool_call_id: row.toolCallId });
    }
  }
  return results.length === calls.length ? results : null;
}

function reasoningRehydratedContent(content: string, reasoning?: string): string {
  return reasoning && !/^\s*<think>/i.test(content) ? `<think>${reasoning}</think>\n\n${content}` : content;
}
