// The web tools in real turns of the real program. A local server plays the hosted services.

import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { conversation, type Fields, imageGen, permissions, settings, webTools } from '#bridge';
import { connectToInternet, redirect, status, useInternet } from '#tests/internet';
import { useView } from '#tests/view';

const view = useView({ page: new URL('./turns.test-page.tsx', import.meta.url) });
const internet = useInternet();

beforeEach(async () => {
  await view.open();
  // Must follow the opening, since it runs inside the back end. From then on the addresses that
  // the tools ask for are answered by the local server.
  await view.inBackEnd(connectToInternet, internet.origin);
  await view.call(settings.set, { toolSurface: 'full' });
});

/** A turn of one call. Answers the result as the model read it. */
async function run(call: string, args: Fields): Promise<string> {
  // Without the allow the turn would wait for an approval that nobody gives.
  await view.call(permissions.setGlobalPolicy, call, 'allow');
  const { id } = await view.call(conversation.create, view.provider.model);
  view.provider.script({ call, args }, 'Done');
  const request = { conversationId: id, model: view.provider.model, content: 'Go' };
  expect(await view.page.evaluate((request) => window.api.chat.send(request), request)).toMatchObject({
    success: true,
  });
  // The second request is made after the call has run, so its last message is the result.
  return String(view.provider.chats.at(-1)!.messages.at(-1)!.content);
}

test('a fresh installation searches the web and reads a long page', async () => {
  const url = 'https://long.example/';
  internet.serve(
    'https://html.duckduckgo.com/',
    `<a class="result__a" href="${url}">Title</a><a class="result__snippet">Snippet</a>`,
  );
  // No provider has been chosen in this test, so the answer also shows that DuckDuckGo is the
  // default.
  expect(await run('web_search', { query: 'long' })).toBe(`1. Title\n   ${url}\n   Snippet`);
  expect(await run('image_search', { query: 'long' })).toBe('Error: DuckDuckGo does not support image search.');

  internet.serve(url, `${`${'x'.repeat(99)}\n`.repeat(590)}needle\n${'y'.repeat(993)}`);
  expect(await run('web_open', { url })).toMatch(
    /\[truncated — 10000 more chars; use web_find to search the full body\]$/,
  );
  expect(await run('web_find', { url, text: 'needle' })).toMatch(/^1 match .*Line 591:.*>>> needle/s);
});

test('the guard counts and checks redirects, and lets only the search reach a local SearXNG', async () => {
  const hop = (left: number) => `https://hops.example/${left}`;
  internet.serve(hop(0), '<h1>Arrived</h1>');
  // Each address leads to the one with a number lower by one, so the number says how many
  // redirects are still to come.
  for (let left = 1; left <= 6; left++) internet.serve(hop(left), redirect(`/${left - 1}`));
  expect(await run('web_open', { url: hop(5) })).toBe(`Arrived\n${hop(5)}\n\nArrived`);
  // Five redirects and the final page make six requests, which is just within the limit. Starting
  // at 6 goes over it.
  expect(internet.requests).toHaveLength(6);
  expect(await run('web_open', { url: hop(6) })).toBe(
    `Error: web_open failed — Too many redirects (>5) starting at ${hop(6)}`,
  );

  const refused = 'Error: web_open failed — Refused: 127.0.0.1 is loopback';
  // The number is 127 * 2^24 + 1, which URL parsing turns into 127.0.0.1. The check therefore has
  // to look at the parsed target of a redirect, not at its spelling.
  internet.serve(hop(1), redirect('http://2130706433/'));
  expect(await run('web_open', { url: hop(1) })).toBe(refused);

  const endpoint = 'http://127.0.0.1:8080';
  internet.serve(endpoint, { results: [{ title: 'Mine', url: hop(0) }] });
  await view.call(webTools.setProvider, 'searxng', { endpoint });
  expect(await run('web_search', { query: 'q' })).toBe(`1. Mine\n   ${hop(0)}`);
  // The same address that the search has just used stays refused here: the exception belongs to
  // the search provider's endpoint, not to the host.
  expect(await run('web_open', { url: endpoint })).toBe(refused);
  await view.call(webTools.setProvider, 'duckduckgo');
});

test('an image is saved byte for byte, and a refusal does not quote the key', async () => {
  // Random bytes would not survive being treated as text on the way, so an equal file proves that
  // the decoding is exact.
  const [apiKey, bytes] = ['sk-0123456789abcdef', randomBytes(100_000)];
  await view.call(settings.grantPlaintextConsent);
  await view.call(imageGen.setProvider, 'openai', { apiKey });
  const address = 'https://api.openai.com/v1/images/generations';
  internet.serve(address, { data: [{ b64_json: bytes.toString('base64') }] });
  const answer = await run('image_generate', { prompt: 'a fox' });
  // If the answer has another form, the path is undefined and reading the file throws, which fails
  // the test.
  const [, path] = /^Generated image at (.+) \(model: openai\/gpt-image-2, prompt: "a fox"\)$/.exec(answer) ?? [];
  expect(readFileSync(path!).equals(bytes)).toBe(true);

  // The service repeats the key in its error text, and that text goes to the model. The rest of
  // the message must stay readable.
  internet.serve(address, status(401, `Incorrect API key: ${apiKey}`));
  expect(await run('image_generate', { prompt: 'a fox' })).toBe(
    'Error: OpenAI image API 401 Unauthorized: Incorrect API key: [redacted]',
  );
});
