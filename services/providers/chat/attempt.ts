/*
 * Sends one streaming chat request and gathers its reply from the chunks. `run` puts an abort
 * controller, a heartbeat and a watchdog around the request, and `read` passes the chunks in order
 * to `take`, which adds to the totals and calls the callbacks. The caller's signal and the
 * watchdog stop the request through the same controller, whose abort reason tells them apart.
 * Nothing resets the totals, so each request needs its own instance. What arrived before a failure
 * can still be had from `received` and `slots`.
 */
import { APIConnectionError, APIError, type OpenAI } from 'openai';
import type { Fields, StreamVitals } from '#bridge';
import { asString, isRecord, MAX_TIMER_MS } from '#services/base';
import { hideKey } from '../endpoints/transport';
import { controllerUnder } from './abort';
import { firstChoice, joinTexts, splitContent } from './choice';
import { readChunks } from './chunks';
import { BROKE_OFF, NO_COMPLETION, StreamInactivityError, tracedError } from './errors';
import { encodeRequest } from './request-body';
import type { RequestLog } from './request-log';
import { ToolCallSlots } from './tool-call-slots';
import type { ChatStreamCallbacks } from './types';

const VITALS_HEARTBEAT_MS = 2000;
const CHARS_PER_TOKEN = 4;

type StreamRequest = OpenAI.ChatCompletionCreateParamsStreaming;

/** One request of a streamed call, and what it has received. */
export class Attempt {
  readonly slots = new ToolCallSlots();
  private content = '';
  private reasoning = '';
  /**
   * Set at construction, not in `run`, so the elapsed times count from the moment the instance is
   * made.
   */
  private readonly startedAt = Date.now();
  /**
   * Zero means that no chunk has come yet; `vitals` then measures the silence from `startedAt`.
   */
  private lastChunkAt = 0;
  private chunkCount = 0;
  private finishReason?: string;

  constructor(
    private readonly client: OpenAI,
    private readonly callbacks: Pick<ChatStreamCallbacks, 'onChunk' | 'onReasoning' | 'onVitals'>,
    private readonly trace: RequestLog['trace'],
  ) {}

  /** Reads the reply to its end, or fails. Either way no timer, listener or connection stays behind. */
  async run(request: StreamRequest, inactivityMs: number, signal?: AbortSignal): Promise<void> {
    const { controller, release } = controllerUnder(signal);
    // Stays undefined without an `onVitals` callback, which `clearInterval` accepts.
    const heartbeat = this.callbacks.onVitals && setInterval(() => this.beat(), VITALS_HEARTBEAT_MS);
    const watchdog = this.armWatchdog(inactivityMs, controller);
    try {
      this.trace('chatStream.attempt.start');
      const options = { body: encodeRequest(request), signal: controller.signal };
      // The raw response is needed because `readChunks` must watch the bytes for the closing line,
      // and the content type is checked further down.
      const response = await this.client.chat.completions.create(request, options).asResponse();
      this.trace('chatStream.sdk.stream-resolved', { delayMs: Date.now() - this.startedAt });
      const { chunks, sawDone } = readChunks(response, controller, this.client);
      await this.read(chunks, controller.signal, watchdog);
      // A proxy may close a stream in good order halfway through. Providers end a whole reply in one of two ways.
      if (this.chunkCount > 0 && !this.finishReason && !sawDone()) throw new APIConnectionError({ message: BROKE_OFF });
      // An error object or a web page under status 200 must not pass for an empty reply.
      if (this.chunkCount === 0 && /json|html/.test(response.headers.get('content-type') ?? '')) {
        throw new APIError(response.status, undefined, NO_COMPLETION, undefined);
      }
    } catch (error) {
      // Must come before the trace, which copies part of the error's message.
      hideKey(error, this.client.apiKey);
      const { aborted, reason } = controller.signal;
      // The error caught here may be just the client's report of an abort, so the reason on the
      // controller decides whether the watchdog was behind it.
      const watchdogFired = reason instanceof StreamInactivityError;
      this.trace('chatStream.catch.entered', {
        ...tracedError(error),
        watchdogFired,
        attemptSignalAborted: aborted,
        parentSignalAborted: signal?.aborted,
      });
      throw watchdogFired ? reason : error;
    } finally {
      clearTimeout(watchdog);
      clearInterval(heartbeat);
      release();
    }
  }

  received(): { content: string; reasoning?: string } {
    return { content: this.content, reasoning: this.reasoning || undefined };
  }

  private async read(chunks: AsyncIterable<unknown>, signal: AbortSignal, watchdog?: NodeJS.Timeout): Promise<void> {
    const traceAt = (tag: string, fields?: Fields) => this.trace(tag, { chunkIndex: this.chunkCount, ...fields });
    try {
      traceAt('chatStream.iter.next.await');
      for await (const chunk of chunks) {
        // Measured before `lastChunkAt` moves on; afterwards the wait would come out as about
        // zero.
        traceAt('chatStream.iter.next.resolved', { waitedMs: this.vitals().msSinceLastChunk });
        // A callback may have aborted during the chunk before this one. Chunks that were already
        // buffered are then dropped, not added to the reply.
        signal.throwIfAborted();
        // Restarts the same timer at its full length, so the handle that `run` clears stays valid.
        // With the watchdog disabled there is none.
        watchdog?.refresh();
        this.lastChunkAt = Date.now();
        traceAt('chatStream.chunk.processed', this.take(chunk));
        // Counted after `take`, so the three trace entries about the first chunk all carry index
        // 0.
        this.chunkCount++;
        traceAt('chatStream.iter.next.await');
      }
      // The client ends an aborted stream as if it were complete.
      signal.throwIfAborted();
      traceAt('chatStream.iter.done', { contentLen: this.content.length, reasoningLen: this.reasoning.length });
    } catch (error) {
      hideKey(error, this.client.apiKey);
      traceAt('chatStream.iter.next.throw', { ...tracedError(error), waitedMs: this.vitals().msSinceLastChunk });
      throw error;
    }
  }

  /** Adds one chunk to the reply, and says for the trace what it held. */
  private take(chunk: unknown): { kind: string; finishReason?: string } {
    const { message: delta, finishReason } = firstChoice(chunk, 'delta');
    const { content, thinking } = splitContent(delta.content);
    const reasoning =
      asString(delta.reasoning_content) || asString(delta.reasoning) || joinTexts(delta.reasoning_details) || thinking;
    const fragments = Array.isArray(delta.tool_calls) ? delta.tool_calls.filter(isRecord) : [];

    // The first reason given stays, even if a later chunk brings another.
    this.finishReason ??= finishReason;
    if (reasoning) {
      this.reasoning += reasoning;
      this.callbacks.onReasoning?.(reasoning);
    }
    if (content) {
      this.content += content;
      this.callbacks.onChunk(content);
    }
    for (const fragment of fragments) this.slots.add(fragment);

    // A chunk with text and a tool call is traced as "content+tool_call", one with neither text,
    // reasoning nor calls as "empty".
    const kinds = [content && 'content', reasoning && 'reasoning', fragments.length > 0 && 'tool_call'];
    return { kind: kinds.filter(Boolean).join('+') || 'empty', finishReason };
  }

  private armWatchdog(inactivityMs: number, controller: AbortController): NodeJS.Timeout | undefined {
    if (inactivityMs === 0) return void this.trace('chatStream.watchdog.disabled');
    const stall = () => {
      this.trace('chatStream.watchdog.fired', { inactivityMs, chunkCount: this.chunkCount });
      controller.abort(new StreamInactivityError(inactivityMs));
      this.trace('chatStream.watchdog.abort-called');
    };
    // Node fires a timer after 1 ms if its delay exceeds 2^31 - 1 ms, so a huge limit would
    // otherwise abort the request at once.
    return setTimeout(stall, Math.min(inactivityMs, MAX_TIMER_MS));
  }

  private beat(): void {
    // An exception that escapes from a timer callback is uncaught and can end the process.
    try {
      this.callbacks.onVitals?.(this.vitals());
    } catch (error) {
      console.error('[providers] vitals heartbeat threw:', error);
    }
  }

  /**
   * Started at 1,000,000 with no chunk yet, a call at 1,004,000 reports 4000 ms of silence. After
   * the 7 characters of "Hello, " the estimate is 7 / 4 = 1.75, rounded to 2 tokens.
   */
  private vitals(): StreamVitals {
    const now = Date.now();
    return {
      lastChunkAt: this.lastChunkAt,
      msSinceLastChunk: now - (this.lastChunkAt || this.startedAt),
      chunkCount: this.chunkCount,
      tokenEstimate: Math.round((this.content.length + this.reasoning.length) / CHARS_PER_TOKEN),
      attemptElapsedMs: now - this.startedAt,
    };
  }
}
