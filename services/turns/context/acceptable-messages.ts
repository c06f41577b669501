// One stored message that a provider refuses would fail every later turn of its task. So the list is brought into
// the form that all providers accept right before each request. The stored messages and the turn's own list stay.

import type { ApiToolCall } from '#bridge';
import { isRecord, parseJson, sha256Hex } from '#services/base';
import type { ApiContentPart, ApiMessage } from '#services/providers';
import { FALLBACK_ID_PREFIX } from '../pipeline/call';

type Content = ApiMessage['content'];

/** The call ids that these providers take. A task holds those of another when the user has switched models. */
const CALL_ID_FORMS: Record<string, RegExp> = {
  mistral: /^[a-z\d]{9}$/i,
  anthropic: /^[\w-]+$/,
  openai: /^.{1,40}$/s,
};

/** Stands where a provider wants to hear the user and the task has nothing of theirs. */
const GO_ON: ApiMessage = { role: 'user', content: 'Continue.' };

export function toAcceptableMessages(
  messages: ApiMessage[],
  request: { provider: string; sendsTools: boolean },
): ApiMessage[] {
  const mended = messages.map((message) => mend(message, request.provider));
  const spoken = request.sendsTools ? withAcceptedIds(mended, request.provider) : withCallsAsText(mended);
  return takeTurns(joinSystemMessages(spoken.filter((message) => !isEmptyReply(message))), request.provider);
}

function mend({ content, tool_calls, reasoning_content, ...rest }: ApiMessage, provider: string): ApiMessage {
  return {
    ...rest,
    content: mendContent(content, rest.role),
    ...(tool_calls && { tool_calls: tool_calls.map((call) => mendCall(call, provider)) }),
    ...(reasoning_content && { reasoning_content: reasoning_content.toWellFormed() }),
  };
}

function mendContent(content: Content, role: ApiMessage['role']): Content {
  if (Array.isArray(content)) return content.map(mendPart);
  if (role === 'tool' && !content?.trim()) return '(empty)';
  return content?.toWellFormed() ?? null;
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

function withAcceptedIds(messages: ApiMessage[], provider: string): ApiMessage[] {
  const form = CALL_ID_FORMS[provider];
  if (!form) return messages;
  const accepted = (id: string) => (form.test(id) ? id : sha256Hex(id).slice(0, 9));
  return messages.map(({ tool_calls, tool_call_id, ...message }) => ({
    ...message,
    ...(tool_calls && { tool_calls: tool_calls.map((call) => ({ ...call, id: accepted(call.id) })) }),
    ...(tool_call_id && { tool_call_id: accepted(tool_call_id) }),
  }));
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

/**
 * User and model must alternate, and the user has the first and the last word. Some providers insist on it, and so do
 * the templates of many local models. A task that was compressed may begin with a reply.
 */
function takeTurns(messages: ApiMessage[], provider: string): ApiMessage[] {
  const turns: ApiMessage[] = [];
  for (const message of messages) {
    const previous = turns.at(-1);
    if (message.role !== 'tool' && message.role === previous?.role) {
      turns.splice(-1, 1, { ...previous, ...message, content: joinContent(previous.content, message.content) });
      continue;
    }
    if (message.role === 'assistant' && (!previous || previous.role === 'system')) turns.push(GO_ON);
    // Here the model must speak between the results and the user.
    if (provider === 'mistral' && message.role === 'user' && previous?.role === 'tool') {
      turns.push({ role: 'assistant', content: 'Noted.' });
    }
    turns.push(message);
  }
  return turns.at(-1)?.role === 'assistant' ? [...turns, GO_ON] : turns;
}

function joinContent(first: Content, second: Content): Content {
  if (!Array.isArray(first) && !Array.isArray(second)) return [first, second].filter(Boolean).join('\n\n');
  const asParts = (content: Content): ApiContentPart[] =>
    typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? []);
  return [...asParts(first), ...asParts(second)];
}
