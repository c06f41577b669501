// A model provider on the loopback address that answers from a script. script.ts shows what a script may say.

import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { play, sendAnswer } from './play';
import type { Chat, HttpAnswer, Reply } from './script';
import { findRefusal } from './strict';

export { type Chat, hold, type Reply, type Step } from './script';

export const PROVIDER_ID = 'gpu-box';
export const MODEL_ID = 'scripted';

const GOAL_EXTRACTION = 'You extract verifiable goals';

export interface ProviderOptions {
  /** Default: a free one. */
  port?: number;
  /** Answers 400 to the requests that real providers refuse. */
  strict?: boolean;
  /** Answers 401 to any other key. */
  key?: string;
  /** The ids of the model list, or the whole answer to a request for it. */
  models?: string[] | HttpAnswer;
}

interface RecordedRequest {
  at: number;
  path: string;
  headers: IncomingHttpHeaders;
  chat?: Chat;
  /** What strict mode held against it. */
  refusal?: string;
  /** Whether the answer is still under way: neither complete nor hung up on. */
  open: boolean;
}

export type ScriptedProvider = Awaited<ReturnType<typeof startScriptedProvider>>;

export async function startScriptedProvider(initialOptions: ProviderOptions = {}) {
  const options = { ...initialOptions };
  const requests: RecordedRequest[] = [];
  const chats: Chat[] = [];
  const rules: { matches(chat: Chat): boolean; replies: Reply[] }[] = [];
  const queue: Reply[] = [];
  const extractions: unknown[][] = [];
  // Nobody retries a 500, so a script that is too short fails at once.
  let fallback: Reply = { status: 500, message: 'The script has no reply left.' };
  let callCount = 0;

  function nextReply(chat: Chat): Reply {
    if (asksForGoals(chat)) return JSON.stringify({ subtasks: extractions.shift() ?? [] });
    const replies = rules.find((rule) => rule.matches(chat))?.replies;
    if (replies) return replies.length > 1 ? replies.shift()! : replies[0]!;
    return queue.shift() ?? fallback;
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { url: path = '', headers } = request;
    const chat = path.endsWith('/chat/completions') ? ((await json(request)) as Chat) : undefined;
    const refusal = chat && options.strict ? findRefusal(chat) : undefined;
    requests.push({
      at: Date.now(),
      path,
      headers,
      chat,
      refusal,
      get open() {
        return !response.closed;
      },
    });
    if (chat && !asksForGoals(chat)) chats.push(chat);

    if (options.key && headers.authorization !== `Bearer ${options.key}`) return sendAnswer(response, { status: 401 });
    if (refusal) return sendAnswer(response, { status: 400, message: refusal });
    if (!chat) return sendAnswer(response, path.includes('/models') ? modelList(options.models) : { status: 404 });
    const reply = nextReply(chat);
    await play(typeof reply === 'function' ? await reply(chat) : reply, chat, response, () => `call_${++callCount}`);
  }

  const server = createServer((request, response) => {
    answer(request, response).catch((error) => {
      if (response.destroyed) return;
      console.error('[provider] the script failed:', error);
      if (response.headersSent) response.destroy();
      else sendAnswer(response, { status: 500, message: String(error) });
    });
  });
  // Closing an idle connection could cross the client's next request on it.
  server.keepAliveTimeout = 0;
  await once(server.listen(options.port ?? 0, '127.0.0.1'), 'listening');
  const baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;

  return {
    baseURL,
    /** The id of the model that `settings` enters. */
    model: MODEL_ID,
    /** The settings that make this provider a custom endpoint, and its model the active one. */
    settings: settingsFor(baseURL),
    /** May be changed at any time. */
    options,
    /** Every request so far. */
    requests,
    /** The bodies of the chat requests so far, without those that ask for goals. */
    chats,
    /** Adds replies, one for each coming chat request. */
    script(...replies: Reply[]): void {
      queue.push(...replies);
    },
    /**
     * Answers matching requests ahead of the script, with these replies in turn and the last one from then on.
     * A text matches when a message holds it. For requests whose order is open: titles, sub-agents.
     */
    when(match: string | ((chat: Chat) => boolean), ...replies: [Reply, ...Reply[]]): void {
      rules.push({ matches: typeof match === 'string' ? (chat) => mentions(chat, match) : match, replies });
    },
    /**
     * The subtasks for the next request for goals, which precedes a turn whose prompt asks for a change. Such requests
     * take nothing from the script, and get no subtask unless told here.
     */
    goals(...subtasks: unknown[]): void {
      extractions.push(subtasks);
    },
    /** The reply to every request that the script has none for. */
    otherwise(reply: Reply): void {
      fallback = reply;
    },
    /** Cuts every connection; new ones are refused. */
    async close(): Promise<void> {
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}

function asksForGoals({ messages }: Chat): boolean {
  return String(messages?.[0]?.content).startsWith(GOAL_EXTRACTION);
}

function mentions({ messages }: Chat, text: string): boolean {
  return messages.some(({ content }) =>
    Array.isArray(content)
      ? content.some((part) => part.type === 'text' && part.text.includes(text))
      : content?.includes(text),
  );
}

function modelList(models: string[] | HttpAnswer = [MODEL_ID]): HttpAnswer {
  if (!Array.isArray(models)) return models;
  return { status: 200, body: { object: 'list', data: models.map((id) => ({ id, object: 'model' })) } };
}

export function settingsFor(baseURL: string) {
  return {
    customProviders: [{ id: PROVIDER_ID, baseURL }],
    customModels: [
      {
        id: MODEL_ID,
        name: 'Scripted',
        provider: PROVIDER_ID,
        apiModelId: MODEL_ID,
        contextWindow: 128_000,
        supportsTools: true,
        supportsVision: true,
      },
    ],
    defaultModel: MODEL_ID,
    // Else every question would first be put to the model for routing, and use up a reply of the script.
    deepResearch: { autoTrigger: false },
  };
}
