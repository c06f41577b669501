// One stored message that a provider refuses would fail every later turn of its task. So the list is brought into
// the form that all providers accept right before each request. The stored messages and the turn's own list stay.

import type { ApiToolCall } from '#bridge';
import { isRecord, parseJson } from '#services/base';
import type { ApiContentPart, ApiMessage } from '#services/providers';
import { FALLBACK_ID_PREFIX } from '../pipeline/call';

type Content = ApiMessage['content'];

export function toAcceptableMessages(
  messages: ApiMessage[],
  request: { provider: string; sendsTools: boolean },
): ApiMessage[] {
  const mended = messages.map((message) => mend(message, request.provider));
  const spoken = request.sendsTools ? mended : withCallsAsText(mended);
  return joinUserMessages(joinSystemMessages(spoken.filter((message) => !isEmptyReply(message))));
}

function mend({ content, tool_calls, reasoning_content, ...rest }: ApiMessage, provider: string): ApiMessage {
  return {
    ...rest,
    content: Array.isArray(content) ? content.map(mendPart) : (content?.toWellFormed() ?? null),
    ...(tool_calls && { tool_calls: tool_calls.map((call) => mendCall(call, provider)) }),
    ...(reasoning_content && { reasoning_content: reasoning_content.toWellFormed() }),
  };
}

function mendPart(part: ApiContentPart): ApiContentPart {
  return part.type === 'text' ? { ...part, text: part.text.toWellFormed() } : part;
}

function mendCall({ id, function: { name, arguments: args }, extra_content }: ApiToolCall, provider: string) {
  return {
    id,
    type: 'function',
    function: {
      // A model may make up a name that its own provider does not take back.
      name: name.replace(/[^\w-]/g, '_').slice(0, 64) || 'unknown',
      arguments: isRecord(parseJson(args)) ? args.toWellFormed() : '{}',
    },
    ...(provider === 'google' && extra_content && { extra_content }),
  } satisfies ApiToolCall;
}

/** A model that is sent no tools would not see calls and results in their own form, and would call again. */
function withCallsAsText(messages: ApiMessage[]): ApiMessage[] {
  const toolNames = new Map<string | undefined, string>();
  return messages.map(({ tool_calls: calls, ...message }) => {
    if (message.role === 'tool') {
      return { role: 'user', content: `Result of ${toolNames.get(message.tool_call_id)}:\n${message.content}` };
    }
    if (!calls) return message;
    for (const call of calls) toolNames.set(call.id, call.function.name);
    // The text of a fallback call is already in the reply.
    const unwritten = calls.filter((call) => !message.content || !call.id.startsWith(FALLBACK_ID_PREFIX));
    const lines = unwritten.map(({ function: call }) => `{"action":"${call.name}","input":${call.arguments}}`);
    return { ...message, content: [message.content, ...lines].filter(Boolean).join('\n') };
  });
}

function isEmptyReply({ role, content, tool_calls }: ApiMessage): boolean {
  return role === 'assistant' && !tool_calls?.length && !String(content ?? '').trim();
}

function joinSystemMessages(messages: ApiMessage[]): ApiMessage[] {
  const notes = messages.filter(({ role }) => role === 'system').map(({ content }) => content);
  const others = messages.filter(({ role }) => role !== 'system');
  return notes.length > 0 ? [{ role: 'system', content: notes.join('\n\n') }, ...others] : others;
}

function joinUserMessages(messages: ApiMessage[]): ApiMessage[] {
  const joined: ApiMessage[] = [];
  for (const message of messages) {
    const previous = joined.at(-1);
    if (message.role !== 'user' || previous?.role !== 'user') joined.push(message);
    else previous.content = joinContent(previous.content, message.content);
  }
  return joined;
}

function joinContent(first: Content, second: Content): Content {
  if (typeof first === 'string' && typeof second === 'string') return `${first}\n\n${second}`;
  const asParts = (content: Content): ApiContentPart[] =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);
  return [...asParts(first), ...asParts(second)];
}
