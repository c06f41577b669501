import type { Fields } from '#bridge';
import { asString, isRecord } from '#services/base';

/** The `message` of a completion or the `delta` of a chunk. Endpoints differ, so no member is taken on trust. */
export function firstChoice(answer: unknown, member: 'message' | 'delta'): { message: Fields; finishReason?: string } {
  const choice: unknown = isRecord(answer) && Array.isArray(answer.choices) ? answer.choices[0] : undefined;
  if (!isRecord(choice)) return { message: {} };
  return { message: isRecord(choice[member]) ? choice[member] : {}, finishReason: asString(choice.finish_reason) };
}

/** A message's `content` is a text, or with Mistral's reasoning models a list of "text" and "thinking" parts. */
export function splitContent(content: unknown): { content: string; thinking: string } {
  if (!Array.isArray(content)) return { content: asString(content) ?? '', thinking: '' };
  const partsOf = (type: string) => content.filter(isRecord).filter((part) => part.type === type);
  return {
    content: joinTexts(partsOf('text')),
    thinking: joinTexts(partsOf('thinking').flatMap((part) => part.thinking)),
  };
}

/** The `text` members of a list of parts, as one text. */
export function joinTexts(parts: unknown): string {
  if (!Array.isArray(parts)) return '';
  return parts.map((part) => (isRecord(part) && asString(part.text)) || '').join('');
}
