// A round is one streamed completion and what follows from it. Rounds go on until the model gives a final answer.

import type { Message } from '#bridge';
import { cutText, ownLoopPass } from '#services/base';
import { trace } from '#services/db';
import { consumeSteersAtBoundary } from '../control/steer-delivery';
import { isDowngraded, recordCapabilityCheck } from './capability';
import { emitError } from './events';
import { ensureFallbackContract, parseFallbackToolCall, type RefusedCall } from './fallback';
import { concludeWithAnswer } from './final-answer';
import { streamReply } from './stream-reply';
import { runToolCalls } from './tool-calls';
import { rebuildToolsForNextRound } from './tool-lists';
import { appendReply, MAX_TOOL_ROUNDS, type Reply, type RunningTurn, saveTurnMessage } from './turn';

const TOOL_ROUND_CAP_MESSAGE = `Tool-call cap reached (${MAX_TOOL_ROUNDS} rounds this stage). Re-prompt with "continue" to keep going — the partial work is saved.`;

class ToolRoundCapError extends Error {
  override name = 'ToolRoundCapError';
}

/** Answers the turn's final message. */
export async function runRounds(turn: RunningTurn): Promise<Message> {
  const { conversationId, signal } = turn.runtime;
  // The counter lives on the turn because the follow-through check reads it too: in the round with
  // index 49, 49 + 1 reaches the cap of 50, so an open goal ends the turn with its answer instead
  // of asking for a round that cannot come. The error below is therefore left to turns whose last
  // round still had calls, a correction or a steer.
  for (; turn.round < MAX_TOOL_ROUNDS; turn.round++) {
    // Loading the history or saving large results has just taken its time, and so does writing the request.
    await ownLoopPass();
    const reply = await askModel(turn);
    const answer = await actOnReply(turn, reply);
    if (answer) return answer;
    // Stop may have come while the calls ran. Their results are saved by then, and throwing here
    // keeps another request from starting.
    signal.throwIfAborted();
    // Pushed only after the reply was acted on: concludeWithAnswer joins this list with the
    // reply's own reasoning, which would otherwise appear twice.
    if (reply.reasoning) turn.reasonings.push(reply.reasoning);
    turn.tools = rebuildToolsForNextRound(conversationId, turn.descriptor.provider, turn.tools);
  }
  emitError(conversationId, TOOL_ROUND_CAP_MESSAGE);
  throw new ToolRoundCapError(TOOL_ROUND_CAP_MESSAGE);
}

/**
 * Offers the tools natively, or as text in the messages when the model cannot call them. In the
 * second case the stream gets an empty list, and actOnReply looks for a call in the written reply.
 * The capability check sees only replies to native offers, and runs before actOnReply asks
 * callsNatively again, so a downgrade made here already counts for this reply.
 */
async function askModel(turn: RunningTurn): Promise<Reply> {
  const { runtime, model, tools } = turn;
  if (tools.length === 0) return streamReply(turn, []);
  if (!callsNatively(turn)) {
    ensureFallbackContract(turn.messages, tools);
    return streamReply(turn, []);
  }
  const reply = await streamReply(turn, tools);
  const warning = recordCapabilityCheck(runtime.conversationId, model, reply);
  if (warning) trace('runChatRound.capability-mismatch', { conversationId: runtime.conversationId, model, warning });
  return reply;
}

/** Answers null when the model has more to do. */
async function actOnReply(turn: RunningTurn, reply: Reply): Promise<Message | null> {
  const { runtime, round } = turn;
  const { conversationId, signal } = runtime;
  // Native calls take precedence over written ones. After Stop the text may be cut off in the
  // middle, so it is not searched for a call.
  const mayHoldCall = reply.toolCalls.length === 0 && !callsNatively(turn) && !signal.aborted;
  const written = mayHoldCall ? parseFallbackToolCall(reply.content, turn.tools) : null;
  if (!written && reply.toolCalls.length === 0) return concludeWithAnswer(turn, reply);

  if (!written) {
    await runToolCalls(turn, reply);
  } else if ('errors' in written) {
    askForCorrection(turn, reply, written);
  } else {
    trace('runChatRound.fallback-parsed', { conversationId, round, callCount: 1, provenance: 'fallback' });
    await runToolCalls(turn, { ...reply, toolCalls: [written] });
  }
  // Steers are added after the results, so that no user message stands between a call and its
  // result. The path through concludeWithAnswer takes its steers itself.
  await consumeSteersAtBoundary(runtime, turn.messages, turn.model);
  return null;
}

function callsNatively({ descriptor, runtime, model }: RunningTurn): boolean {
  return descriptor.supportsTools && !isDowngraded(runtime.conversationId, model);
}

function askForCorrection(turn: RunningTurn, reply: Reply, { toolName, errors: errorList }: RefusedCall): void {
  const { runtime, model, round } = turn;
  const errors = errorList.join('; ');
  trace('runChatRound.fallback-validation-failed', {
    conversationId: runtime.conversationId,
    round,
    tool: toolName,
    errors: cutText(errors, 300),
  });
  // The transcript and the model get different texts: the user sees a short system note, while the
  // model gets its own reply back, followed by a user message that says how to correct it. The
  // errors are shortened only for the trace.
  saveTurnMessage(runtime, { role: 'assistant', content: reply.content, model, reasoning: reply.reasoning });
  const note = `Tool-call validation failed (${toolName}): ${errors}`;
  saveTurnMessage(runtime, { role: 'system', content: note, stage: 'system' });
  appendReply(turn, reply);
  turn.messages.push({
    role: 'user',
    content: `Your "${toolName}" tool call failed validation: ${errors}. Re-issue ONE corrected JSON object per the tool-calling instructions, or output {"action":"final","answer":"..."} to answer without the tool.`,
  });
}
