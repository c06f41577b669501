// Some models claim native tool calls and then write their calls as text. After a few such rounds in a row the
// model gets the fallback contract instead, in this task and until the program ends.

import { perRun } from '#platform';

const DEFAULT_MISMATCH_THRESHOLD = 3;

const TOOL_LIKE_PATTERNS = [
  /<(bash|tool|run|shell|execute|command|terminal)>/i,
  /\{"action"\s*:\s*"/i,
  /```(bash|sh|shell|cmd|powershell|ps1)/i,
];

/** By task, then by model. */
const mismatchCounts = perRun(() => new Map<string, Map<string, number>>());

export function isDowngraded(conversationId: string, modelId: string): boolean {
  return (mismatchCounts().get(conversationId)?.get(modelId) ?? 0) >= DEFAULT_MISMATCH_THRESHOLD;
}

/** For a round in which native tools were sent. Answers a warning when this round downgrades the model. */
export function recordCapabilityCheck(
  conversationId: string,
  modelId: string,
  reply: { content: string; toolCalls: unknown[] },
): string | undefined {
  const counts = mismatchCounts().get(conversationId) ?? new Map<string, number>();
  const isMismatch = reply.toolCalls.length === 0 && TOOL_LIKE_PATTERNS.some((pattern) => pattern.test(reply.content));
  const count = isMismatch ? (counts.get(modelId) ?? 0) + 1 : 0;
  mismatchCounts().set(conversationId, counts.set(modelId, count));
  if (count < DEFAULT_MISMATCH_THRESHOLD) return undefined;
  return `Capability mismatch detected for model "${modelId}": ${count} consecutive turns with tool-like syntax but no tool_calls returned. Downgrading to fallback mode for the remainder of this conversation.`;
}

export function clearCapabilityTrackingForConversation(conversationId: string): void {
  mismatchCounts().delete(conversationId);
}
