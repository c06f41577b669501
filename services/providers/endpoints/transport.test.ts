import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { inspect } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { startDebugTrace } from '#services/db';
import { listEvents } from '#services/event-log';
import { patchSettings, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { hold, PROVIDER_ID, type Reply, useProvider } from '#tests/provider';
import { chatOnce } from '../chat/once';
import { chatStream } from '../chat/stream';
import type { ApiMessage } from '../chat/types';
import { validateProviderKeyDetailed } from '../keys/validate-key';
import { listLiveModelIds } from '../models/live-catalog';

vi.mock('../chat/abort', async (original) => ({ ...(await original()), pause: async () => {} }));
useDatabase();
const provider = useProvider();

const HELLO = [{ role: 'user' as const, content: 'Hello' }];
const KEY = 'open-sesame';

function stream(model: string, messages: ApiMessage[] = HELLO): Promise<string> {
  return new Promise((end) =>
    chatStream(messages, model, [], { onChunk() {}, onDone: end, onError: end }, undefined, {}, {}),
  );
}

test.each<[string, string, Reply]>([
  ['that a refusal quotes', KEY, { status: 400, message: `No credit on ${KEY}` }],
  ['that an error under status 200 quotes', KEY, { error: `No credit on ${KEY}` }],
  ['that is no valid header', `${KEY}\npasted with a second line`, 'Never asked for'],
])('a key %s reaches no error, trace or event', async (_, key, reply) => {
  patchSettings({ debugTrace: true, providerBaseUrlOverrides: { groq: provider.baseURL } });
  const traced = vi.spyOn(console, 'log');
  const stopTrace = startDebugTrace();
  setKey('groq', key);
  provider.otherwise(reply);
  provider.options.models = { status: 400, message: `No credit on ${KEY}` };

  const failures = [
    await stream('groq-gpt-oss-20b'),
    await chatOnce(HELLO, 'groq-gpt-oss-20b', undefined, {}).catch((error) => error),
    await listLiveModelIds('groq').catch((error) => error),
  ];
  const tested = await validateProviderKeyDetailed('groq');
  stopTrace();

  const written = (value: unknown) => inspect(value, { depth: null, maxArrayLength: null });
  for (const told of [...failures, traced.mock.calls, listEvents({})]) expect(written(told)).toContain('[key]');
  expect(written([failures, tested, traced.mock.calls, listEvents({})])).not.toContain(KEY);
});

test.each(['groq', 'anthropic', 'siliconflow', 'reka'])('a redirect does not take the key of %s along', async (id) => {
  const redirecting = createServer((_, response) => response.writeHead(307, { location: provider.baseURL }).end());
  await once(redirecting.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void redirecting.close());
  const realFetch = fetch;
  const address = `http://127.0.0.1:${(redirecting.address() as AddressInfo).port}`;
  vi.spyOn(globalThis, 'fetch').mockImplementation((_, init) => realFetch(address, init));
  setKey(id, KEY);

  await expect(listLiveModelIds(id)).rejects.toThrow(/307|404/);
  expect(JSON.stringify(provider.requests)).not.toContain(KEY);
});

test('a streamed request with images arrives whole and with its length, also after a redirect', async () => {
  const location = `${provider.baseURL}/chat/completions`;
  const redirecting = createServer((request, response) =>
    request.resume().on('end', () => response.writeHead(307, { location }).end()),
  );
  await once(redirecting.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void redirecting.close());
  const baseURL = `http://127.0.0.1:${(redirecting.address() as AddressInfo).port}`;
  patchSettings({ customProviders: [{ id: PROVIDER_ID, baseURL }] });
  const image = (url: string) => ({ type: 'image_url', image_url: { url, detail: 'auto' } }) as const;
  const messages: ApiMessage[] = [{ role: 'user', content: [image('a"'), { type: 'text', text: '→' }, image('ä')] }];
  provider.otherwise('Seen');

  expect([await stream(provider.model, messages), await stream(provider.model, messages)]).toEqual(['Seen', 'Seen']);
  const length = String(Buffer.byteLength(JSON.stringify(provider.chats[0])));
  const sent = { headers: { 'content-type': 'application/json', 'content-length': length }, chat: { messages } };
  expect(provider.requests).toMatchObject([sent, sent]);
});

test("a slow model outlasts the patience of Node's fetch, before and after the headers", async () => {
  // The first request makes Node set up the dispatcher, whose limits are then cut from minutes to a moment.
  await fetch(provider.baseURL);
  const dispatcher = Symbol.for('undici.globalDispatcher.1');
  const usual = Reflect.get(globalThis, dispatcher);
  Reflect.set(globalThis, dispatcher, new usual.constructor({ headersTimeout: 100, bodyTimeout: 100 }));
  onTestFinished(() => void Reflect.set(globalThis, dispatcher, usual));

  const thinking = hold();
  provider.script([thinking, 'Hello'], ['Hel', thinking, 'lo'], { stall: true });
  const whole = chatOnce(HELLO, provider.model).catch(String);
  await expect.poll(() => provider.chats).toHaveLength(1);
  const streamed = stream(provider.model);
  await expect.poll(() => provider.chats).toHaveLength(2);

  const plain = fetch(`${provider.baseURL}/chat/completions`, {
    method: 'POST',
    body: JSON.stringify({ messages: HELLO }),
  });
  await expect(plain).rejects.toMatchObject({ cause: { code: 'UND_ERR_HEADERS_TIMEOUT' } });
  thinking.release();
  expect([await whole, await streamed]).toEqual([{ content: 'Hello' }, 'Hello']);
});
