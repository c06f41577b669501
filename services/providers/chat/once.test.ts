/*
 * Runs `chatOnce` against a scripted provider and checks its result, the requests that arrived and
 * the events recorded. Events are expected only where an audit is passed, even an empty one. The
 * failure cases also make sure that a call is tried once, that silence ends in a time-out and that
 * an abort closes the connection.
 */
import { getEventListeners } from 'node:events';
import { expect, test } from 'vitest';
import { listEvents } from '#services/event-log';
import { patchSettings, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { type Reply, useProvider } from '#tests/provider';
import { getClientForProvider } from '../endpoints/clients';
import { chatOnce } from './once';
import type { ApiMessage } from './types';

useDatabase();
const provider = useProvider();
const messages: ApiMessage[] = [{ role: 'user', content: 'Hi' }];
const events = () => listEvents({ order: 'asc' }).filter(({ entityKind }) => entityKind === 'model');

// In the first row `reasoning` wins over `reasoning_content` and loses its outer spaces. In the
// last row only spaces remain, so the result has no `reasoning` member at all.
test.each<[Reply, object]>([
  [['Hello', { delta: { reasoning: ' a ', reasoning_content: 'b' } }], { content: 'Hello', reasoning: 'a' }],
  [
    { delta: { reasoning_details: [{ text: 'a' }, { text: 1 }, null, { text: 'b' }] } },
    { content: '', reasoning: 'ab' },
  ],
  [
    {
      delta: {
        content: [
          { type: 'thinking', thinking: [{ type: 'text', text: 'hm' }] },
          { type: 'text', text: 'Hello' },
        ],
      },
    },
    { content: 'Hello', reasoning: 'hm' },
  ],
  [{ reasoning: '  ' }, { content: '' }],
])('reads content and reasoning from %j', async (reply, result) => {
  provider.script(reply);
  // The strict comparison also fails on a `reasoning` member that is present but undefined.
  expect(await chatOnce(messages, provider.model)).toStrictEqual(result);
  expect(events()).toEqual([]);
});

test("sends the model's limit and its provider's extras, and records the call", async () => {
  patchSettings({ providerBaseUrlOverrides: { minimax: provider.baseURL } });
  setKey('minimax', 'k');
  provider.script('Hello');
  const { signal } = new AbortController();
  await chatOnce(messages, 'minimax-m3', signal, { correlationId: 'c', role: 'automation', purpose: 'other' });

  expect(provider.chats).toEqual([{ model: 'MiniMax-M3', messages, max_tokens: 16384, reasoning_split: true }]);
  expect(events()).toMatchObject([
    { type: 'model.request.started', correlationId: 'c', payload: { streaming: false, role: 'automation' } },
    { type: 'model.request.completed', entityId: 'minimax-m3', payload: { finishReason: 'stop', cancelled: false } },
  ]);
  // The signal outlives the call here, so a listener left on it would pile up with every further
  // call.
  expect(getEventListeners(signal, 'abort')).toEqual([]);
});

test.each<[Reply, string]>([
  [{ status: 500, message: 'Broken' }, '500 Broken'],
  [{ status: 429, message: 'Slow down' }, '429 Slow down'],
  [{ error: 'Upstream is down' }, 'Upstream is down'],
  [{ status: 200, body: '<html>' }, 'The provider did not answer with a completion.'],
])('fails on %j after one request', async (reply, message) => {
  provider.otherwise(reply);
  await expect(chatOnce(messages, provider.model, undefined, {})).rejects.toThrow(message);
  expect(provider.chats).toHaveLength(1);
  // The first event is the start of the request, the second its end.
  expect(events()[1]).toMatchObject({ type: 'model.request.failed', payload: { errorPreview: message } });
});

// In the second case the headers and one blank have already come, so the client's own time-out is
// over and the deadline in `requestCompletion` has to act.
test.each<[string, Reply]>([
  ['before', { stall: true }],
  ['after', [{ raw: ' ' }, { stall: true }]],
])('gives up without a signal on a server that falls silent %s its headers', async (_when, reply) => {
  provider.script(reply);
  // Takes effect only if `chatOnce` is handed this same client object.
  getClientForProvider('gpu-box').timeout = 200;
  await expect(chatOnce(messages, provider.model)).rejects.toThrow('Request timed out.');
});

test('hangs up when the signal fires', async () => {
  const stop = new AbortController();
  // Aborting from within the reply makes sure that the request has already reached the provider.
  provider.script(() => {
    stop.abort();
    return { stall: true };
  });
  await expect(chatOnce(messages, provider.model, stop.signal, {})).rejects.toThrow('aborted');
  expect(events()[1]).toMatchObject({ type: 'model.request.failed', payload: { cancelled: true } });
  // The socket closes some time after the promise rejects, hence the polling.
  await expect.poll(() => provider.requests[0]?.open).toBe(false);
});
