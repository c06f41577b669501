/*
 * Makes a single chat request and waits for the whole answer. `chatOnce` resolves the model and
 * its client, builds the body and splits the answer into text and reasoning, while
 * `requestCompletion` sends it under a deadline and turns an answer without choices into an error.
 * Each outcome goes to the request log before the caller gets it. A model or client that cannot be
 * had throws before the log starts, so no event is recorded for it.
 */
import { APIConnectionTimeoutError, APIError, type OpenAI } from 'openai';
import { asString, isRecord } from '#services/base';
import { getClientForProvider } from '../endpoints/clients';
import { hideKey } from '../endpoints/transport';
import { resolveModel } from '../models/resolve-model';
import { controllerUnder } from './abort';
import { firstChoice, joinTexts, splitContent } from './choice';
import { NO_COMPLETION, tracedError } from './errors';
import { providerChatExtras, tokenLimit } from './extras';
import { startRequestLog } from './request-log';
import type { ApiMessage, ChatOnceResult, ModelRequestAudit } from './types';

/** One completion without streaming, tools or retries. */
export async function chatOnce(
  messages: ApiMessage[],
  modelId: string,
  signal?: AbortSignal,
  audit?: ModelRequestAudit,
): Promise<ChatOnceResult> {
  const model = resolveModel(modelId);
  const client = getClientForProvider(model.provider);
  const log = startRequestLog(model, { streaming: false, toolCount: 0 }, audit);
  // A function, because the signal may fire while the request is under way; the value must be read
  // at the end.
  const ending = () => ({ retryCount: 0, cancelled: signal?.aborted ?? false });
  log.trace('chatOnce.enter', { model: model.id, messagesCount: messages.length });

  try {
    const body = {
      model: model.apiModelId,
      messages: messages as OpenAI.ChatCompletionMessageParam[],
      ...tokenLimit(model.provider, model.defaultMaxTokens),
      ...providerChatExtras(model),
    };
    const { message, finishReason } = firstChoice(await requestCompletion(client, body, signal), 'message');
    const { content, thinking } = splitContent(message.content);
    // An empty text falls through to the next source, and just one source is used, so reasoning
    // sent under two names is not doubled.
    const reasoning = (
      asString(message.reasoning) ||
      asString(message.reasoning_content) ||
      joinTexts(message.reasoning_details) ||
      thinking
    ).trim();

    log.trace('chatOnce.complete', { contentLen: content.length, reasoningLen: reasoning.length, finishReason });
    log.completed({ ...ending(), emittedToolCallCount: 0, finishReason });
    return reasoning ? { content, reasoning } : { content };
  } catch (error) {
    // Comes before the trace and the failure event, since both take text from the error.
    hideKey(error, client.apiKey);
    log.trace('chatOnce.error', { ...tracedError(error), parentSignalAborted: signal?.aborted });
    log.failed(error, ending());
    throw error;
  }
}

async function requestCompletion(
  client: OpenAI,
  body: OpenAI.ChatCompletionCreateParamsNonStreaming,
  signal: AbortSignal | undefined,
): Promise<unknown> {
  const { controller, release } = controllerUnder(signal);
  // The client's own time-out ends with the headers, which some endpoints send long before the answer.
  const timedOut = new APIConnectionTimeoutError();
  // Runs until the body has been read and parsed, not just until the headers come.
  const deadline = setTimeout(() => controller.abort(timedOut), client.timeout);
  try {
    const answer: unknown = await client.chat.completions.create(body, { signal: controller.signal });
    if (isRecord(answer) && Array.isArray(answer.choices)) return answer;
    // An error object or a web page under status 200 must not pass for an empty reply.
    const reported = isRecord(answer) ? answer.error : undefined;
    // An `error` member in the answer supplies the message; without one the fixed text is used.
    throw new APIError(undefined, reported ?? undefined, NO_COMPLETION, undefined);
  } catch (error) {
    // Compared by identity, so an abort by the caller, whatever its reason, is not reported as a
    // time-out.
    throw controller.signal.reason === timedOut ? timedOut : error;
  } finally {
    clearTimeout(deadline);
    release();
  }
}
