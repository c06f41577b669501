/*
 * Drives `chatStream` against a scripted provider and checks the callbacks, the requests sent and
 * the events recorded. The helper `stream` starts a call with mock callbacks, and its `ending`
 * insists on exactly one final callback. Back-off pauses are stubbed to end at once, except in the
 * last group, which restores the real ones and moves a fake clock by hand. There each step of the
 * clock must wait until the network has caught up.
 */
import { getEventListeners } from 'node:events';
import { setTimeout as realSleep } from 'node:timers/promises';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { ModelParams } from '#bridge';
import { listEvents } from '#services/event-log';
import { patchSettings, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { hold, type Reply, useProvider } from '#tests/provider';
import { pause } from './abort';
import { chatStream } from './stream';
import type { ApiMessage, ApiTool } from './types';

// Spying keeps the real functions, so `controllerUnder` still works while calls of `pause` can be
// counted and replaced.
vi.mock('./abort', { spy: true });
useDatabase();
const provider = useProvider();
const backOff = vi.mocked(pause);
// The `void` matters: vitest runs a function returned from `beforeEach` as a clean-up, and the
// mock that this chain returns is a function.
beforeEach(() => void backOff.mockReset().mockResolvedValue());

const messages: ApiMessage[] = [{ role: 'user', content: 'A private question' }];
const tools: ApiTool[] = [{ type: 'function', function: { name: 'read_file' } }];
const events = () => listEvents({ order: 'asc' }).filter(({ entityKind }) => entityKind === 'model');
/**
 * Leaves out the blank line that ends an event, so that each test can choose how, or whether, the
 * event is closed.
 */
const chunk = (delta: unknown, finish_reason?: string) =>
  `data: ${JSON.stringify({ choices: [{ delta, finish_reason }] })}`;

function stream({
  model = provider.model,
  signal,
  params,
}: {
  model?: string;
  signal?: AbortSignal;
  params?: ModelParams;
} = {}) {
  const callbacks = { onChunk: vi.fn(), onReasoning: vi.fn(), onVitals: vi.fn(), onDone: vi.fn(), onError: vi.fn() };
  // Not awaited, so a test can still change the callbacks or move the clock while the call runs.
  // The audit argument is what makes events appear.
  const finished = chatStream(messages, model, tools, callbacks, signal, params, { conversationId: 'task' });
  return {
    ...callbacks,
    finished,
    text: () => callbacks.onChunk.mock.calls.join(''),
    /** The arguments of the one final callback. */
    async ending() {
      await finished;
      const endings = [
        ...callbacks.onDone.mock.calls.map((done) => ({ done })),
        ...callbacks.onError.mock.calls.map((error) => ({ error })),
      ];
      // Catches a call that reports both success and failure, reports twice, or settles without
      // reporting.
      expect(endings).toHaveLength(1);
      return endings[0];
    },
  };
}

/**
 * The middle argument is the list of tool calls, which is undefined, not empty, when there are
 * none.
 */
const done = (content: string, reasoning?: string) => ({ done: [content, undefined, reasoning] });

describe('a reply', () => {
  test('with text, reasoning and tool calls survives being sent byte by byte', async () => {
    const calls = ['ä.txt', '👋.txt'].map((path) => ({ call: 'read_file', args: { path }, fragments: 3 }));
    // With one byte per write, the two bytes of "ä" and the four of "👋" arrive apart, so decoding
    // must carry over between reads.
    provider.script({ steps: ['Grüße ', '👋', { reasoning: 'hm' }, ...calls], bytesPerWrite: 1 });
    const call = stream();

    const toolCalls = [
      { id: 'call_1', type: 'function', function: { name: 'read_file', arguments: '{"path":"ä.txt"}' } },
      { id: 'call_2', type: 'function', function: { name: 'read_file', arguments: '{"path":"👋.txt"}' } },
    ];
    expect(await call.ending()).toEqual({ done: ['Grüße 👋', toolCalls, 'hm'] });
    expect(call.text()).toBe('Grüße 👋');
    expect(call.onReasoning.mock.calls).toEqual([['hm']]);
    expect(events()).toMatchObject([
      { type: 'model.request.started', conversationId: 'task', payload: { toolCount: 1, purpose: 'main' } },
      { type: 'model.request.completed', payload: { emittedToolCallCount: 2, retryCount: 0, cancelled: false } },
    ]);
    // Events may hold counts and names, but not the question, the reply, the reasoning or the tool
    // arguments.
    expect(JSON.stringify(events())).not.toMatch(/private|Grüße|hm"|\.txt/);
  });

  test('is read from whatever an endpoint puts on the wire', async () => {
    // Covers a comment line, both kinds of line ending, chunks without choices or with null, and
    // null members. The last event has no blank line after it, so its "ße 👋" would be lost without
    // the one `readChunks` adds. The reasoning comes from a different member in each of three
    // chunks: "a", "b" and "c".
    const raw = [
      ': keep-alive\r\n\r\n',
      `${chunk({ content: 'Grü', reasoning_content: 'a', reasoning: 'not this' })}\r\n\r\n`,
      'data: {"usage":{}}\n\ndata: {"choices":[]}\n\ndata: null\n\n',
      `${chunk({ content: null, reasoning: 'b', tool_calls: null })}\n\n`,
      `${chunk({ content: [{ text: 'no text' }], reasoning_details: [{ text: 'c' }], tool_calls: [null] })}\n\n`,
      chunk({ content: 'ße 👋' }, 'stop'),
    ].join('');
    provider.script({ steps: [{ raw }], bytesPerWrite: 1 }, []);
    expect(await stream().ending()).toEqual(done('Grüße 👋', 'abc'));
    // A reply without any text is a success, not a failure.
    expect(await stream().ending()).toEqual(done(''));
  });

  test('may come as lists of text and thinking parts', async () => {
    const text = (text: string) => ({ type: 'text', text });
    const thinking = (thought: string) => ({ type: 'thinking', thinking: [text(thought)] });
    // The second list holds both kinds of part, so one chunk must feed both callbacks.
    const lists = [[thinking('Two and ')], [thinking('two.'), text('It is ')]];
    provider.script([...lists.map((content) => ({ delta: { content } })), 'four.']);
    const call = stream();
    expect(await call.ending()).toEqual(done('It is four.', 'Two and two.'));
    expect([call.text(), call.onReasoning.mock.calls.join('')]).toEqual(['It is four.', 'Two and two.']);
  });

  test('keeps what the provider attached to a call', async () => {
    const extra_content = { google: { thought_signature: 'c2lnbmVk' } };
    const signed = { id: 'a', type: 'function', function: { name: 'read_file', arguments: '{}' }, extra_content };
    // The second fragment has neither an id nor an index, yet its arguments must join the call
    // that the first one opened.
    const fragments = [{ ...signed, function: { name: 'read_file' } }, { function: { arguments: '{}' } }];
    provider.script(fragments.map((fragment) => ({ delta: { tool_calls: [fragment] } })));
    expect(await stream().ending()).toEqual({ done: ['', [signed], undefined] });
  });

  // The second form has no space and no line break after it. Byte by byte the marker is found
  // because a line break plus "data: [DONE]" is 13 characters, which fits in the 16 that
  // `readChunks` carries over.
  test.each(['data: [DONE]\n\n', 'data:[DONE]'])('is complete with %j and no finish reason', async (end) => {
    provider.script({ steps: ['Hello', { raw: end }], bytesPerWrite: 1 });
    expect(await stream().ending()).toEqual(done('Hello'));
  });

  test('is not asked for again when onDone throws', async () => {
    provider.otherwise({ call: 'read_file' });
    const call = stream();
    // An error thrown by the caller's own callback must reach the caller. Taken for a failed
    // request, it would cause a retry or a second final callback.
    call.onDone.mockImplementation(() => {
      throw new Error('A bug in the caller');
    });
    await expect(call.finished).rejects.toThrow('A bug in the caller');
    expect([provider.chats.length, call.onDone.mock.calls.length, call.onError.mock.calls.length]).toEqual([1, 1, 0]);
    expect(events()[1]?.type).toBe('model.request.completed');
  });
});

// The rows differ in what is sent: a null `maxTokens` still gives a limit of 16384, `openai` gets
// the limit under its other name, `qwen-long` gets no tools, and `minimax-m2` gets no limit.
test.each<[string, string, ModelParams, object]>([
  ['deepseek', 'deepseek-v4-pro', { maxTokens: null }, { tools, max_tokens: 16384, reasoning_effort: 'low' }],
  ['openai', 'gpt-5.5', { maxTokens: 99, temperature: 0 }, { tools, max_completion_tokens: 99, temperature: 0 }],
  ['dashscope', 'qwen-long', { maxTokens: 99, topP: 0.5 }, { max_tokens: 99, top_p: 0.5 }],
  ['minimax', 'minimax-m2', {}, { model: 'MiniMax-M2', tools, reasoning_split: true }],
])('the request to %s for %s with %j', async (id, model, params, members) => {
  patchSettings({ providerBaseUrlOverrides: { [id]: provider.baseURL } });
  // Has to run before the key is set. The missing key rejects the promise instead of calling
  // `onError`, and leaves no event.
  await expect(stream({ model }).finished).rejects.toThrow('API key not configured');
  expect(events()).toEqual([]);

  setKey(id, 'k');
  provider.script('Hello');
  await stream({ model, params }).finished;
  expect(provider.chats).toEqual([{ model, messages, stream: true, ...members }]);
});

describe('failures', () => {
  // The number in the message shows which attempt's error is reported in the end.
  const busy = (n: number) => ({ status: 429, message: `Busy ${n}` });

  // Status 429, a dropped connection and a reply cut short are tried again, up to three times with
  // doubling waits. Status 401, 500 and a JSON answer under 200 end the call at once. In the last
  // row the final error came inside a stream, so it has no HTTP status.
  test.each<[Reply[], string, number[], number | undefined]>([
    [[1, 2, 3, 4].map(busy), '429 Busy 4', [2000, 4000, 8000], 429],
    [[busy(1), { status: 401 }], 'Invalid gpu-box API key', [2000], 401],
    [[{ status: 500, message: 'Broken' }], '500 Broken', [], 500],
    [[{ status: 200, body: { error: 'No such path' } }], '200 The provider did not answer with a completion.', [], 200],
    [
      [{ drop: true }, busy(1), { raw: 'data: {"cho' }, { error: 'Overloaded' }],
      'Overloaded',
      [2000, 4000, 8000],
      undefined,
    ],
  ])('%j ends in "%s"', async (replies, message, waits, httpStatus) => {
    provider.script(...replies);
    expect(await stream().ending()).toEqual({ error: [message, { content: '' }] });
    expect(provider.chats).toHaveLength(replies.length);
    // The stubbed pause returns at once, so the waits are checked by the values asked for, not by
    // time passed.
    expect(backOff.mock.calls.map(([ms]) => ms)).toEqual(waits);
    expect(events()[1]).toMatchObject({ type: 'model.request.failed', payload: { retryCount: waits.length } });
    expect(events()[1]?.payload.httpStatus).toBe(httpStatus);
  });

  test('a stream that is closed in mid-reply is a broken connection', async () => {
    // The text imitates the closing line, but JSON writes its line break as a backslash and an
    // "n". The raw bytes therefore hold no line break before "data:", and the stream must still
    // count as broken off.
    const content = 'It ends with\ndata: [DONE]';
    provider.otherwise([content, { call: 'read_file', args: '{"path": "Sa' }, { raw: '\n' }]);
    expect(await stream().ending()).toEqual({
      error: ['The connection ended before the reply was complete.', { content }],
    });
    // The first request and three retries.
    expect(provider.chats).toHaveLength(4);
  });

  test('a retry that succeeds keeps nothing of the attempt before it', async () => {
    provider.script([{ reasoning: 'hm' }, 'Hel', { call: 'read_file' }, { error: 'Overloaded' }], 'Hello');
    const call = stream();
    expect(await call.ending()).toEqual(done('Hello'));
    // Text already handed to `onChunk` cannot be taken back, so "Hel" stays there, while the final
    // callback has only the second attempt's text.
    expect(call.text()).toBe('HelHello');
  });

  test('the words of a broken reply outlast retries that cannot connect', async () => {
    provider.script([{ reasoning: 'hm' }, 'Hello', { stall: true }]);
    const call = stream();
    // Shuts the provider down on the first text, which breaks this reply and keeps the retries
    // from connecting. Those attempts receive nothing and must not replace the words already
    // there.
    call.onChunk.mockImplementation(provider.close);
    expect(await call.ending()).toEqual({ error: ['Connection error.', { content: 'Hello', reasoning: 'hm' }] });
  });
});

describe('cancelling', () => {
  test('before the call sends nothing', async () => {
    // The marker is added even to an empty reply, and the call ends through `onDone`, not
    // `onError`.
    expect(await stream({ signal: AbortSignal.abort() }).ending()).toEqual(done(' [cancelled]'));
    expect(provider.requests).toEqual([]);
    expect(events()[1]).toMatchObject({ severity: 'warning', payload: { cancelled: true } });
  });

  // In the second case "lo" is in the same write as "Hel", so it may already be buffered when the
  // abort comes and must still be dropped.
  test.each(['', `${chunk({ content: 'lo' })}\n\n`])('in mid-stream drops the calls and what follows', async (rest) => {
    const stop = new AbortController();
    provider.script([{ call: 'read_file' }, { raw: `${chunk({ content: 'Hel' })}\n\n${rest}` }, { stall: true }]);
    const call = stream({ signal: stop.signal });
    call.onChunk.mockImplementation(() => stop.abort());
    expect(await call.ending()).toEqual(done('Hel [cancelled]'));
    // The event counts the tool call that had begun, although `onDone` does not get it.
    expect(events()[1]?.payload).toMatchObject({ cancelled: true, emittedToolCallCount: 1 });
    await expect.poll(() => provider.requests[0]?.open).toBe(false);
  });

  test('during a retry keeps the words of the attempt before it', async () => {
    const stop = new AbortController();
    // The abort happens as the retry reaches the provider. That attempt has no text, so the words
    // must come from the first one.
    provider.script(['Hel', { error: 'Overloaded' }], () => {
      stop.abort();
      return { stall: true };
    });
    expect(await stream({ signal: stop.signal }).ending()).toEqual(done('Hel [cancelled]'));
  });
});

describe('on a fake clock', () => {
  beforeEach(() => {
    // Brings back the real `pause`, whose timer then runs on the fake clock.
    backOff.mockReset();
    patchSettings({ streamInactivityMs: 5000 });
    // Only these are faked; `setImmediate` and `process.nextTick` stay real, as Node's network
    // code needs them.
    vi.useFakeTimers({ now: 1e6, toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  });

  /** Waits for the network without moving the clock, which `expect.poll` would. */
  async function until(holds: () => unknown) {
    // Comes from `node:timers/promises`, which the fake clock leaves alone.
    while (!holds()) await realSleep(2);
  }

  test('a stalled stream is tried four times', async () => {
    provider.otherwise(['Hel', { stall: true }]);
    const call = stream();
    // Each attempt stalls for 5000 ms and then backs off, so requests start at 0, 5000 + 2000 =
    // 7000, 7000 + 5000 + 4000 = 16,000 and 16,000 + 5000 + 8000 = 29,000. The last stall ends at
    // 34,000 with no pause after it, hence the 0.
    for (const [index, waitMs] of [2000, 4000, 8000, 0].entries()) {
      // The chunk must have arrived before the clock moves, or the watchdog would fire on an
      // attempt that has received nothing.
      await until(() => call.onChunk.mock.calls[index]);
      vi.advanceTimersByTime(5000);
      await until(() => waitMs === 0 || backOff.mock.calls[index]);
      vi.advanceTimersByTime(waitMs);
    }

    expect(await call.ending()).toEqual({
      error: ['Stream stalled — provider sent no chunks for 5s.', { content: 'Hel' }],
    });
    expect(provider.requests.map(({ at }) => at - 1e6)).toEqual([0, 7000, 16_000, 29_000]);
    // Beats come 2000 and 4000 ms into each of the four attempts; the watchdog ends them before a
    // third.
    expect(call.onVitals).toHaveBeenCalledTimes(8);
    expect(events().slice(1)).toMatchObject([
      { payload: { retryCount: 3, errorClass: 'StreamInactivityError', durationMs: 34_000 } },
    ]);
  });

  test('every chunk holds off the watchdog, and the heartbeat tells how things stand', async () => {
    const [first, second] = [hold(), hold()];
    provider.script([first, 'Hello, ', second, 'you']);
    const call = stream();
    // Throws on the first beat only. The later beats show that neither the interval nor the stream
    // suffers from it.
    call.onVitals.mockImplementationOnce(() => {
      throw new Error('The window is gone');
    });
    vi.advanceTimersByTime(4500);
    first.release();
    await until(call.text);
    // The clock now stands at 9000 ms. Without the restart at 4500 the watchdog would have fired
    // at 5000; with it the limit is 9500.
    vi.advanceTimersByTime(4500);
    second.release();

    expect(await call.ending()).toEqual(done('Hello, you'));
    // Leaves out the beat that threw. The next ones come at 4000 ms, before any chunk, and at 6000
    // ms, which is 1500 after the first chunk.
    expect(call.onVitals.mock.calls.flat().slice(1, 3)).toEqual([
      { lastChunkAt: 0, msSinceLastChunk: 4000, chunkCount: 0, tokenEstimate: 0, attemptElapsedMs: 4000 },
      { lastChunkAt: 1e6 + 4500, msSinceLastChunk: 1500, chunkCount: 1, tokenEstimate: 2, attemptElapsedMs: 6000 },
    ]);
  });

  // Zero turns the watchdog off, and 2 ** 31 is one more than a Node timer can hold, so it has to
  // be capped to keep it from firing at once.
  test.each([0, 2 ** 31])('a limit of %d ms lets a silent provider be', async (streamInactivityMs) => {
    patchSettings({ streamInactivityMs });
    const silence = hold();
    provider.script(['Hel', silence, 'lo']);
    const call = stream();
    await until(call.text);
    vi.advanceTimersByTime(120_000);
    silence.release();
    expect(await call.ending()).toEqual(done('Hello'));
  });

  test('fifty rounds on one signal, the last stopped in its back-off, leave no listener and no timer', async () => {
    // The clock moves 49 × 2000 + 10,000 = 108,000 ms in all, far below this limit, so a leaked
    // watchdog would stay pending and be counted.
    patchSettings({ streamInactivityMs: 1e6 });
    const stop = new AbortController();
    const calls = [];
    for (let round = 0; round < 49; round++) {
      backOff.mockClear();
      // Every round backs off once; odd rounds then succeed and even ones fail, so both endings
      // are tested for leaks.
      provider.script({ status: 429 }, round % 2 ? 'Hello' : { status: 500 });
      const call = stream({ signal: stop.signal });
      // The back-off timer must exist before the clock moves, or the 2000 ms would pass without
      // ending it.
      await until(() => backOff.mock.lastCall);
      vi.advanceTimersByTime(2000);
      await call.finished;
      calls.push(call);
    }
    expect(getEventListeners(stop.signal, 'abort')).toEqual([]);

    backOff.mockClear();
    provider.script(['Hel', { error: 'Overloaded' }]);
    const last = stream({ signal: stop.signal });
    await until(() => backOff.mock.lastCall);
    const timers = vi.getTimerCount();
    stop.abort();
    // Checked right after the abort with nothing awaited: the back-off must clear its timer inside
    // the abort listener.
    expect(vi.getTimerCount()).toBe(timers - 1);
    expect(await last.ending()).toEqual(done('Hel [cancelled]'));

    expect(getEventListeners(stop.signal, 'abort')).toEqual([]);
    // `fetch` keeps a timer or two of its own; a leak would leave one for each round.
    expect(vi.getTimerCount()).toBeLessThan(5);
    // Long enough for five beats of a leaked heartbeat. No attempt itself sees 2000 ms pass, so
    // any call of `onVitals` is a leak.
    vi.advanceTimersByTime(10_000);
    expect([...calls, last].flatMap((call) => call.onVitals.mock.calls)).toEqual([]);
  });
});
