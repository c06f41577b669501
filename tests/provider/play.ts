/*
 * Turns one scripted reply into an HTTP answer. A plain answer is sent at once, while anything
 * else becomes a list of steps that are fed in order to a completion. The streaming form writes
 * each chunk as it comes, and the other gathers one message and writes it at the end. Both write
 * through the same function, which splits the bytes and throws once the client has hung up.
 */
import type { ServerResponse } from 'node:http';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { ApiToolCall, Fields } from '#bridge';
import type { CallStep, Chat, Delivery, FixedReply, HttpAnswer } from './script';

/** A client discards what it has not read when the connection breaks, so it gets a moment to read. */
const DROP_DELAY_MS = 20;

/** The two forms of a completion: a stream of chunks, or one JSON answer at the end. */
interface Completion {
  add(delta: Fields): Promise<void> | void;
  addCall(call: ApiToolCall, index: number, fragments: number): Promise<void> | void;
  fail(error: Fields): Promise<void>;
  finish(reason: string): Promise<void>;
}

type Write = (text: string) => Promise<void>;

export function sendAnswer(response: ServerResponse, { status, message, body }: HttpAnswer): void {
  response.writeHead(status, { 'content-type': 'application/json' });
  // `writeHead` has to come first, because it fills in `statusMessage`. So `{ status: 429 }` alone
  // answers with the message "Too Many Requests".
  response.end(JSON.stringify(body ?? { error: { message: message ?? response.statusMessage } }));
}

/** Plays one reply. Fails with an abort error when the client hangs up. */
export async function play(reply: FixedReply, chat: Chat, response: ServerResponse, nextCallId: () => string) {
  if (typeof reply === 'object' && 'status' in reply) return sendAnswer(response, reply);
  const { steps, bytesPerWrite, paceMs }: Delivery =
    typeof reply === 'object' && 'steps' in reply ? reply : { steps: [reply].flat() };

  const hungUp = new AbortController();
  const { signal } = hungUp;
  response.once('close', () => hungUp.abort());
  // This only stores the header, and nothing is sent before the first write. So a stall as the
  // first step withholds the headers too, and a script that fails before writing can still be
  // answered with a 500.
  response.setHeader('content-type', chat.stream ? 'text/event-stream' : 'application/json');
  const write = writerTo(response, signal, bytesPerWrite);
  const completion = (chat.stream ? streamed : whole)(chat.model, write);
  const startedAt = performance.now();
  let calls = 0;

  for (const [index, step] of steps.entries()) {
    // Each step is due at a fixed time from the start, so delays do not add up. With a pace of 50
    // ms the third step is due at 100 ms, and if the second ends at 130 ms, the third follows at
    // once.
    const early = startedAt + index * (paceMs ?? 0) - performance.now();
    if (early > 0) await sleep(early, undefined, { signal });

    // A stall, a drop and an error return from here, so the closing part below is skipped. A stall
    // leaves the response open.
    if (typeof step === 'string') await completion.add({ content: step });
    else if ('reasoning' in step) await completion.add({ reasoning_content: step.reasoning });
    else if ('delta' in step) await completion.add(step.delta);
    else if ('call' in step) await completion.addCall(toolCall(step, nextCallId), calls++, step.fragments ?? 1);
    else if ('wait' in step)
      await (typeof step.wait === 'number' ? sleep(step.wait, undefined, { signal }) : step.wait);
    else if ('stall' in step) return;
    else if ('drop' in step) return sleep(DROP_DELAY_MS).then(() => response.destroy());
    else if ('error' in step) return completion.fail({ message: step.error }).then(() => response.end());
    else if ('raw' in step) await write(step.raw);
    else throw new Error(`Not a step: ${JSON.stringify(step)}`);
  }
  // Only the last step counts. Without streaming, a reply that ends raw also leaves out the
  // message gathered so far. An empty list still gets a normal end, with the reason "stop".
  const last = steps.at(-1);
  const endsRaw = typeof last === 'object' && 'raw' in last;
  if (!endsRaw) await completion.finish(calls > 0 ? 'tool_calls' : 'stop');
  response.end();
}

function writerTo(response: ServerResponse, hungUp: AbortSignal, bytesPerWrite?: number): Write {
  return async (text) => {
    const bytes = Buffer.from(text);
    const size = bytesPerWrite ?? bytes.length;
    // Five bytes at two per write go out as 2, 2 and 1. The pause after each write gives the event
    // loop a turn, in which a hang-up can be noticed before the next check.
    for (let start = 0; start < bytes.length; start += size) {
      hungUp.throwIfAborted();
      response.write(bytes.subarray(start, start + size));
      await nextTurn();
    }
  };
}

function toolCall({ call, args = {}, id }: CallStep, nextCallId: () => string): ApiToolCall {
  const text = typeof args === 'string' ? args : JSON.stringify(args);
  return { id: id ?? nextCallId(), type: 'function', function: { name: call, arguments: text } };
}

function streamed(model: string, write: Write): Completion {
  const send = (data: Fields) => write(`data: ${JSON.stringify(data)}\n\n`);
  const add = (delta: Fields, finish_reason: string | null = null) =>
    send({ id: 'scripted', object: 'chat.completion.chunk', model, choices: [{ index: 0, delta, finish_reason }] });
  return {
    add,
    async addCall(call, index, fragments) {
      // Spreading splits by code point, so no surrogate pair is cut in two. Ten characters in four
      // fragments make 3, 3, 3 and 1. If there are more fragments than characters, the last ones
      // are empty.
      const characters = [...call.function.arguments];
      const size = Math.ceil(characters.length / fragments);
      const fragment = (n: number) => characters.slice(n * size, (n + 1) * size).join('');
      // Only the first chunk carries the id and the name. The client joins the later ones to it by
      // their index.
      await add({ tool_calls: [{ index, ...call, function: { ...call.function, arguments: fragment(0) } }] });
      for (let n = 1; n < fragments; n++) await add({ tool_calls: [{ index, function: { arguments: fragment(n) } }] });
    },
    fail: (error) => send({ error }),
    async finish(reason) {
      await add({}, reason);
      await write('data: [DONE]\n\n');
    },
  };
}

function whole(model: string, write: Write): Completion {
  const message: Fields & { tool_calls?: ApiToolCall[] } = { role: 'assistant', content: null };
  const send = (data: Fields) => write(JSON.stringify(data));
  return {
    add(delta) {
      for (const [name, value] of Object.entries(delta)) {
        // Text is appended and any other value replaces the old one. As `content` starts as null,
        // "Hel" and "lo" first set it and then make "Hello".
        message[name] = typeof message[name] === 'string' ? message[name] + value : value;
      }
    },
    addCall(call) {
      message.tool_calls = [...(message.tool_calls ?? []), call];
    },
    fail: (error) => send({ error }),
    finish: (finish_reason) =>
      send({ id: 'scripted', object: 'chat.completion', model, choices: [{ index: 0, message, finish_reason }] }),
  };
}
