// A call's id names its audit row and its approval, in every task. Providers hand out blank and repeated ones.

import { randomInt } from 'node:crypto';
import type { ApiToolCall } from '#bridge';
import { perRun } from '#platform';
import { getDb, prepared } from '#services/db';
import type { ApiMessage } from '#services/providers';

const ID_CHARACTERS = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789';

/** A call that waits for its turn, or is refused before it starts, has no audit row. */
const claimedIds = perRun(() => new Set<string>());

/** The calls with ids that no other call has, and with "{}" for blank arguments. */
export function withUsableIds(calls: ApiToolCall[], earlier: ApiMessage[]): ApiToolCall[] {
  const isTaken = (id: string) =>
    claimedIds().has(id) ||
    earlier.some((message) => message.tool_call_id === id) ||
    prepared(getDb(), 'SELECT 1 FROM tool_calls WHERE id = ?').get(id) !== undefined;

  return calls.map((call) => {
    const id = call.id.trim() && !isTaken(call.id) ? call.id : randomCallId();
    claimedIds().add(id);
    const { name, arguments: args } = call.function;
    return { ...call, id, function: { name, arguments: args.trim() ? args : '{}' } };
  });
}

/** Nine letters and digits, the strictest form that a provider asks for. */
function randomCallId(): string {
  return Array.from({ length: 9 }, () => ID_CHARACTERS[randomInt(ID_CHARACTERS.length)]).join('');
}
