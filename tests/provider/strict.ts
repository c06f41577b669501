/*
 * Judges a chat request as a strict provider would and answers with the first reason for refusal,
 * or undefined. Six checks run in a fixed order, so a request with several faults reports just
 * one. They share no state and leave the request unchanged.
 */
import { isRecord, parseJson } from '#bridge';
import type { Chat } from './script';

const TOOL_NAME = /^[A-Za-z0-9_-]{1,64}$/;

/** Why a real provider would refuse this request, if it would. */
export function findRefusal(chat: Chat): string | undefined {
  return (
    badToolName(chat) ?? badMessage(chat) ?? badCall(chat) ?? unpairedCall(chat) ?? halfSurrogate(chat) ?? badEnd(chat)
  );
}

/**
 * Names are read from the offered tools and from past calls alike. A missing name is tested as '',
 * which fails because the pattern needs at least one character.
 */
function badToolName({ messages, tools = [] }: Chat): string | undefined {
  const named = [...tools, ...messages.flatMap((message) => message.tool_calls ?? [])];
  const bad = named.find((tool) => !TOOL_NAME.test(tool.function.name ?? ''));
  return bad && `Invalid tool name '${bad.function.name}'.`;
}

function badMessage({ messages }: Chat): string | undefined {
  for (const [index, { role, content, tool_calls }] of messages.entries()) {
    if (role === 'system' && index > 0) return `messages[${index}]: a system message must come first.`;
    // Tool messages are exempt because an assistant turn with two calls is followed by two results
    // in a row.
    if (role !== 'tool' && messages[index - 1]?.role === role) return `messages[${index}]: roles must alternate.`;
    // Text of blanks alone counts as empty, and so does null or an empty list of parts; an
    // assistant message that only calls tools does not.
    const isEmpty = !(typeof content === 'string' ? content.trim() : content?.length) && !tool_calls?.length;
    if (role !== 'system' && isEmpty) return `messages[${index}]: the message must not be empty.`;
  }
}

function badCall({ messages, tools }: Chat): string | undefined {
  const calls = messages.flatMap((message) => message.tool_calls ?? []);
  if (calls.length > 0 && !tools?.length) return 'The request holds tool calls but offers no tools.';
  const bad = calls.find((call) => !isRecord(parseJson(call.function.arguments)));
  return bad && `The arguments of the tool call '${bad.id}' are no JSON object.`;
}

/** Every call has an id of its own, and its result follows before any other message does. */
function unpairedCall({ messages }: Chat): string | undefined {
  const seen = new Set<string>();
  const open = new Set<string | undefined>();
  for (const [index, { role, tool_calls, tool_call_id }] of messages.entries()) {
    if (role === 'tool') {
      // Results may come in any order, but delete answers false for an unknown id and for a second
      // result to the same call.
      if (!open.delete(tool_call_id)) return `messages[${index}]: the result '${tool_call_id}' answers no tool call.`;
      continue;
    }
    // Another message came before the results were complete; the check after the loop then names
    // the first open call.
    if (open.size > 0) break;
    for (const { id } of tool_calls ?? []) {
      if (!id) return `messages[${index}]: a tool call has no id.`;
      if (seen.has(id)) return `messages[${index}]: the tool call id '${id}' is repeated.`;
      seen.add(id);
      open.add(id);
    }
  }
  if (open.size > 0) return `The tool call '${[...open][0]}' has no result.`;
}

function badEnd({ messages }: Chat): string | undefined {
  const spoken = messages.filter(({ role }) => role !== 'system');
  if (spoken[0]?.role !== 'user') return "The first message must be the user's.";
  if (spoken.at(-1)?.role === 'assistant') return "The last message must not be the assistant's.";
}

function halfSurrogate(chat: Chat): string | undefined {
  // Recurses through lists and objects; null, numbers and booleans have no values to visit, so
  // they pass.
  const isBroken = (value: unknown): boolean =>
    typeof value === 'string' ? !value.isWellFormed() : Object.values(value ?? {}).some(isBroken);
  return isBroken(chat) ? 'The request holds half a surrogate pair.' : undefined;
}
