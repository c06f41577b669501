import type { Fields } from '#bridge';
import { asString, isRecord } from '#services/base';

/** The `message` of a completion or the `delta` of a chunk. Endpoints differ, so no member is taken on trust. */
export function firstChoice(answer: unknown, member: 'message' | 'delta'): { said: Fields; finishReason?: string } {
  const choice: unknown = isRecord(answer) && Array.isArray(answer.choices) ? answer.choices[0] : undefined;
  if (!isRecord(choice)) return { said: {} };
  return { said: isRecord(choice[member]) ? choice[member] : {}, finishReason: asString(choice.finish_reason) };
}

export function reasoningDetailsText(details: unknown): string {
  if (!Array.isArray(details)) return '';
  return details.map((detail) => (isRecord(detail) && asString(detail.text)) || '').join('');
}
