import type { OpenAI } from 'openai';
import type { ApiToolCall, ModelDescriptor, ModelParams } from '#bridge';
import { asPositiveInt, errorMessage } from '#services/base';
import { getClientForProvider } from '../endpoints/clients';
import { readStreamInactivityMs } from '../endpoints/provider-settings';
import { resolveProviderDescriptor } from '../endpoints/resolve-provider';
import { resolveModel } from '../models/resolve-model';
import { pause } from './abort';
import { Attempt } from './attempt';
import { httpStatusOf, StreamInactivityError } from './errors';
import { providerChatExtras, tokenLimit } from './extras';
import { type RequestLog, startRequestLog } from './request-log';
import type { ApiMessage, ApiTool, ChatStreamCallbacks, ModelRequestAudit } from './types';

const MAX_RETRIES = 3;
const BACK_OFF_UNIT_MS = 1000;

interface Progress {
  content: string;
  reasoning?: string;
  toolCalls: ApiToolCall[];
  retryCount: number;
}

type Outcome = Progress & { end: 'done' | 'cancelled' | 'failed'; error?: unknown };

/**
 * One streamed completion, with retries. Fails only when the model or its provider's key is missing, before any
 * callback; everything later arrives through `callbacks`.
 */
export async function chatStream(
  messages: ApiMessage[],
  modelId: string,
  tools: ApiTool[] | undefined,
  callbacks: ChatStreamCallbacks,
  signal?: AbortSignal,
  params: ModelParams = {},
  audit?: ModelRequestAudit,
): Promise<void> {
  const model = resolveModel(modelId);
  const client = getClientForProvider(model.provider);
  const sentTools = model.supportsTools && tools?.length ? tools : undefined;
  const toolCount = sentTools?.length ?? 0;
  const log = startRequestLog(model, { streaming: true, toolCount }, audit);
  const inactivityMs = readStreamInactivityMs();
  log.trace('chatStream.enter', { model: model.id, messagesCount: messages.length, toolCount, inactivityMs });

  const send = (attempt: Attempt) =>
    attempt.run(buildRequest(model, messages, sentTools, params), inactivityMs, signal);
  const { end, content, reasoning, toolCalls, retryCount, error } = await retrying(
    client,
    send,
    callbacks,
    log,
    signal,
  );

  // The last callback stands outside the retries: what it throws must never send the request again.
  try {
    if (end === 'failed') callbacks.onError(describeFailure(error, model), { content, reasoning });
    else if (end === 'cancelled') callbacks.onDone(`${content} [cancelled]`, undefined, reasoning);
    else callbacks.onDone(content, toolCalls.length > 0 ? toolCalls : undefined, reasoning);
  } finally {
    if (end === 'failed') log.failed(error, { retryCount, cancelled: false, httpStatus: httpStatusOf(error) });
    else log.completed({ retryCount, cancelled: end === 'cancelled', emittedToolCallCount: toolCalls.length });
  }
}

function buildRequest(
  model: ModelDescriptor,
  messages: ApiMessage[],
  tools: ApiTool[] | undefined,
  params: ModelParams,
): OpenAI.ChatCompletionCreateParamsStreaming {
  return {
    model: model.apiModelId,
    messages: messages as OpenAI.ChatCompletionMessageParam[],
    stream: true,
    tools,
    temperature: params.temperature,
    top_p: params.topP,
    ...tokenLimit(model.provider, asPositiveInt(params.maxTokens) ?? model.defaultMaxTokens),
    reasoning_effort: tools && model.reasoningCapOnToolUse ? 'low' : undefined,
    ...providerChatExtras(model),
  };
}

async function retrying(
  client: OpenAI,
  send: (attempt: Attempt) => Promise<void>,
  callbacks: ChatStreamCallbacks,
  log: RequestLog,
  signal: AbortSignal | undefined,
): Promise<Outcome> {
  const progress: Progress = { content: '', toolCalls: [], retryCount: 0 };
  const trace: RequestLog['trace'] = (tag, fields) => log.trace(tag, { retryCount: progress.retryCount, ...fields });

  while (!signal?.aborted) {
    const attempt = new Attempt(client, callbacks, trace);
    progress.toolCalls = attempt.slots.calls;
    try {
      await send(attempt);
      return { ...progress, ...attempt.received(), end: 'done' };
    } catch (error) {
      // An attempt that could not even connect must not wipe out the text that the one before it received.
      const received = attempt.received();
      if (received.content || received.reasoning) Object.assign(progress, received);
      if (signal?.aborted) break;

      const willRetry = progress.retryCount < MAX_RETRIES && isTransient(error);
      if (error instanceof StreamInactivityError) {
        trace(willRetry ? 'chatStream.retry.inactivity' : 'chatStream.exit.inactivity-exhausted');
      }
      if (!willRetry) return { ...progress, end: 'failed', error };
    }
    progress.retryCount++;
    callbacks.onRetry?.();
    await pause(2 ** progress.retryCount * BACK_OFF_UNIT_MS, signal);
  }
  return { ...progress, end: 'cancelled' };
}

/** Stalls, broken connections and rate limits. */
function isTransient(error: unknown): boolean {
  const status = httpStatusOf(error);
  return status === undefined || status === 429;
}

function describeFailure(error: unknown, { provider }: ModelDescriptor): string {
  const status = httpStatusOf(error);
  if (status !== 401 && status !== 403) return errorMessage(error) || 'Unknown error';
  return `Invalid ${resolveProviderDescriptor(provider)?.label ?? provider} API key`;
}
