/*
 * Sends the turn's messages to the model and relays text and reasoning to the interface while they
 * arrive. A request that cannot start rejects, whereas a stream that breaks later resolves with an
 * error beside its partial text, so that streamReply can save that part before it throws. Both
 * failures are reported to the interface once and end in a throw, so callers only ever receive a
 * complete reply. Along the way the turn's character count grows by what was sent and what came
 * back.
 */
import { chat } from '#bridge';
import { onPageStarted } from '#platform';
import { cutText, errorMessage } from '#services/base';
import { emitChatEvent } from '#services/conversations';
import { trace } from '#services/db';
import { type ApiMessage, type ApiTool, chatStream } from '#services/providers';
import { toAcceptableMessages } from '../context/acceptable-messages';
import { emitDone, emitError, recordChatError } from './events';
import { type Reply, type RunningTurn, saveTurnMessage, takeAttachments } from './turn';

const PREVIEW_CHARS = 200;

/** Lists of image parts and of calls never change, and are too large to be written out again in every round. */
const jsonLengths = new WeakMap<object, number>();

/** One completion, relayed to the interface as it comes. A stream that fails keeps what it brought. */
export async function streamReply(turn: RunningTurn, tools: ApiTool[]): Promise<Reply> {
  const { conversationId, correlationId, signal } = turn.runtime;
  const { model, messages, round } = turn;
  trace('runChatRound.enter', {
    conversationId,
    correlationId,
    model,
    round,
    messagesCount: messages.length,
    toolsCount: tools.length,
    parentSignalAborted: signal.aborted,
  });
  // Each round sends the whole history again, so it is counted again. With 1000 characters of
  // history and a reply of 200, the first round adds 1200, and the second starts by adding at
  // least those 1200 once more.
  for (const message of messages) turn.characters += lengthOf(message);

  const { error, ...reply } = await stream(turn, tools).catch((refusal) => {
    const errorPreview = cutText(errorMessage(refusal), PREVIEW_CHARS);
    trace('runChatRound.preStreamThrow', { conversationId, round, errorPreview });
    emitError(conversationId, errorMessage(refusal));
    throw refusal;
  });
  if (error !== undefined) {
    reportBrokenStream(turn, error, reply);
    throw new Error(error);
  }

  const [contentLen, reasoningLen] = [reply.content.length, reply.reasoning?.length ?? 0];
  trace('runChatRound.onDone', {
    conversationId,
    round,
    contentLen,
    reasoningLen,
    toolCallsCount: reply.toolCalls.length,
  });
  // The arguments of calls are not in this sum. They are counted from the next round on, as part
  // of the message that carries them.
  turn.characters += contentLen + reasoningLen;
  return reply;
}

/** Rejects only when the stream cannot start. */
function stream(turn: RunningTurn, tools: ApiTool[]): Promise<Reply & { error?: string }> {
  const { conversationId, correlationId, signal } = turn.runtime;
  const request = { provider: turn.descriptor.provider, sendsTools: tools.length > 0 };
  let retried = false;
  const relayed = { onChunk: '', onReasoning: '' };
  // Keeps the whole text so far for pages that load later, and passes on only the new piece. After
  // a retry, the first piece of either kind carries the restart flag, and clearing it right away
  // keeps later pieces from starting over again.
  const relay = (event: keyof typeof relayed) => (content: string) => {
    relayed[event] += content;
    emitChatEvent(chat[event], { conversationId, content, ...(retried && { restart: true }) });
    retried = false;
  };
  // A page that is loaded now would show the answer from the middle of a sentence.
  const stopRepeating = onPageStarted(() => {
    // Only the first of the two events restarts, as in relay, and it is sent even when there is no
    // text yet.
    emitChatEvent(chat.onChunk, { conversationId, content: relayed.onChunk, restart: true });
    emitChatEvent(chat.onReasoning, { conversationId, content: relayed.onReasoning });
  });
  const reply = new Promise<Reply & { error?: string }>((resolve, reject) => {
    chatStream(
      toAcceptableMessages(turn.messages, request),
      turn.model,
      tools,
      {
        onChunk: relay('onChunk'),
        onReasoning: relay('onReasoning'),
        onRetry() {
          retried = true;
          // The new attempt begins from nothing, so a page that loads now must not be shown text
          // of the failed one.
          relayed.onChunk = relayed.onReasoning = '';
        },
        onVitals: (vitals) => emitChatEvent(chat.onStreamingVitals, { conversationId, ...vitals }),
        onDone: (content, toolCalls = [], reasoning) => resolve({ content, toolCalls, reasoning }),
        // Resolves instead of rejecting, because a rejection would lose the partial text. Calls
        // are dropped, since a broken stream may have left them incomplete.
        onError: (error, partial) => resolve({ ...partial, toolCalls: [], error }),
      },
      signal,
      turn.params,
      { correlationId, conversationId, purpose: 'main' },
    ).catch(reject);
  });
  // Without this, a page loaded after the end would have the old answer streamed to it again.
  return reply.finally(stopRepeating);
}

function reportBrokenStream({ runtime, model, round }: RunningTurn, error: string, partial: Reply): void {
  const { conversationId } = runtime;
  trace('runChatRound.onError', {
    conversationId,
    round,
    errorPreview: cutText(error, PREVIEW_CHARS),
    partialContentLen: partial.content.length,
    partialReasoningLen: partial.reasoning?.length ?? 0,
  });
  // A failure to save is only logged, so that the user still learns of the stream error below. The
  // attachments are drained only when there is a message to carry them.
  try {
    if (partial.content || partial.reasoning) {
      const content = `${partial.content}\n\n_[stream interrupted: ${error}]_`;
      const { reasoning } = partial;
      emitDone(saveTurnMessage(runtime, { role: 'assistant', content, model, reasoning, ...takeAttachments(runtime) }));
    }
  } catch (failure) {
    console.error('[chat] failed to persist partial on stream error:', failure);
  }
  emitError(conversationId, error);
  recordChatError(runtime, error, { source: 'stream' });
}

function lengthOf({ content, tool_calls }: ApiMessage): number {
  return (typeof content === 'string' ? content.length : jsonLength(content)) + jsonLength(tool_calls);
}

/**
 * The length is remembered per list object, not per content: a list changed in place would keep
 * its old length. Strings cannot be keys of a WeakMap, so lengthOf measures them directly.
 */
function jsonLength(list: object | null | undefined): number {
  if (!list) return 0;
  const length = jsonLengths.get(list) ?? JSON.stringify(list).length;
  jsonLengths.set(list, length);
  return length;
}
