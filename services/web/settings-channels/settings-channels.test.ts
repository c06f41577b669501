/*
 * Drives the settings channels for web search, current information and image generation from the
 * caller's side, with served answers in place of the network. Each test saves choices and keys
 * through the channels, then checks the stored state and what the provider test reports. The steps
 * within a test build on each other, so their order matters.
 */
import { beforeEach, expect, test } from 'vitest';
import { currentInfo, imageGen, webTools } from '#bridge';
import { getKey } from '#services/settings';
import { useDesktop } from '#tests/desktop';
import { status, useInternet } from '#tests/internet';
import { registerCurrentInfoHandlers } from './current-info';
import { registerImageToolsHandlers } from './image-gen';
import { registerWebToolsHandlers } from './web-tools';

const desktop = useDesktop();
const internet = useInternet();
// The tests speak only to channels, so the handlers have to be registered before each one.
beforeEach(() => {
  registerWebToolsHandlers();
  registerCurrentInfoHandlers();
  registerImageToolsHandlers();
});

test('the search provider is chosen, given a key and tested; the endpoint outlasts every choice', async () => {
  const { call } = desktop;
  expect(await call(webTools.getProvider)).toMatchObject({ provider: 'duckduckgo', searxngEndpoint: null });
  await call(webTools.setProvider, 'searxng', { endpoint: ' http://localhost:8080 ' });
  // Neither a missing endpoint nor a blank one clears the address saved above, and the one sent
  // with brave is dropped because that provider takes none.
  await call(webTools.setProvider, 'searxng', {});
  await call(webTools.setProvider, 'searxng', { endpoint: ' ' });
  await call(webTools.setProvider, 'brave', { apiKey: ' key-1 ', endpoint: 'ignored' });

  const { searxngEndpoint, providers } = await call(webTools.getProvider);
  expect(searxngEndpoint).toBe('http://localhost:8080');
  // Keeps the providers that have a key or are active, which shows that no other one has either.
  expect(providers.filter(({ hasKey, active }) => hasKey || active)).toMatchObject([
    { id: 'brave', hasKey: true, active: true },
  ]);
  expect(getKey('web_search:brave')).toBe('key-1');

  // Pairs a served answer with the expected outcome. A single empty result is enough to pass,
  // while an answer without results and an HTTP error each fail with their own message.
  for (const [answer, outcome] of [
    [{ web: { results: [{}] } }, { ok: true }],
    [{}, { ok: false, error: 'Brave Search returned no results.' }],
    [status(401, 'no'), { ok: false, error: 'Brave search HTTP 401: no' }],
  ]) {
    internet.serve('https://', answer!);
    expect(await call(webTools.testAdapter)).toEqual(outcome);
  }
  // Only the key is removed. Brave remains the chosen provider, but without its key it no longer
  // counts as configured.
  await call(webTools.deleteKey, 'brave');
  expect(await call(webTools.testAdapter)).toEqual({ ok: false, error: 'No web search provider configured.' });
});

test('providers of current information keep their own keys, and are tested', async () => {
  const { call } = desktop;
  await call(currentInfo.setProvider, 'weather', 'openweather', { apiKey: ' w ' });
  await call(currentInfo.setProvider, 'finance', 'alphavantage', { apiKey: 'a' });
  // A blank key leaves 'a' in place, whereas the null sent for finnhub below deletes 'f'. Each
  // provider has its own key name, so the deletion does not reach alphavantage.
  await call(currentInfo.setProvider, 'finance', 'alphavantage', { apiKey: ' ' });
  await call(currentInfo.setProvider, 'finance', 'finnhub', { apiKey: 'f' });
  const after = await call(currentInfo.setProvider, 'finance', 'finnhub', { apiKey: null });

  expect(['weather:openweather', 'finance:alphavantage', 'finance:finnhub'].map(getKey)).toEqual(['w', 'a', null]);
  expect(after.status.finance).toEqual({ provider: 'finnhub', hasKey: false });
  // Reading without a kind gives the same snapshot that the last change answered with.
  expect(await call(currentInfo.getProvider)).toEqual(after);
  expect(await call(currentInfo.getProvider, 'weather')).toEqual({
    kind: 'weather',
    settings: { financeProvider: 'finnhub', weatherProvider: 'openweather' },
    status: { provider: 'openweather', hasKey: true, keyRequired: true },
  });

  // Sports passes although this test stores no key for it. Finance fails because the key of its
  // chosen provider was just deleted.
  internet.serve('https://www.thesportsdb.com/', { teams: [{}] });
  expect(await call(currentInfo.test, 'sports')).toEqual({ ok: true });
  expect(await call(currentInfo.test, 'finance')).toEqual({
    ok: false,
    reason: 'finance_quote provider "finnhub" requires an API key. Configure it in Settings → Current Info.',
  });
});

test('the image provider is set up, and tested with its own model at low quality', async () => {
  const { call } = desktop;
  const saved = await call(imageGen.setProvider, 'openai', { apiKey: 'sk-1', model: 'next-model', size: 'auto' });
  expect(saved).toEqual({ provider: 'openai', model: 'next-model', size: 'auto', hasKey: true });
  // The encoded text is five characters long, hence the byte length of 5 in the sample.
  internet.serve('https://', { data: [{ b64_json: btoa('12345') }] });
  expect(await call(imageGen.test)).toEqual({ ok: true, sample: { mimeType: 'image/png', byteLength: 5 } });
  // The saved model is sent, but the saved size 'auto' gives way to the fixed test size.
  expect(JSON.parse(String(internet.requests[0]!.body))).toMatchObject({
    model: 'next-model',
    size: '1024x1024',
    quality: 'low',
  });

  // Saving without options resets the model to the default and keeps the key.
  expect(await call(imageGen.setProvider, 'openai')).toMatchObject({ model: 'gpt-image-2', hasKey: true });
  // On this channel a blank key deletes the stored one, unlike on the search and current
  // information channels, where it changes nothing.
  await call(imageGen.setProvider, 'openai', { apiKey: ' ' });
  expect(await call(imageGen.test)).toMatchObject({
    ok: false,
    error: expect.stringContaining('Save an API key first'),
  });
});

test('unknown names are refused', async () => {
  const { ask } = desktop;
  // Two of these names are known but used in the wrong place: searxng takes no key, and
  // openweather is a weather provider, not a finance one.
  const answers = await Promise.all([
    ask(webTools.setProvider, 'other'),
    ask(webTools.deleteKey, 'searxng'),
    ask(currentInfo.test, 'news' as never),
    ask(currentInfo.setProvider, 'finance', 'openweather'),
    ask(imageGen.setProvider, 'other'),
  ]);
  // A refusal arrives as an answer with its error text, so all five compare as one list. A call
  // that was accepted would show up as false.
  expect(answers.map((answer) => !answer.success && answer.error)).toEqual([
    'Unknown provider: other',
    'webTools:deleteKey only valid for key-based providers (got searxng)',
    'Invalid kind: news',
    'Invalid finance provider: openweather',
    'Unknown image gen provider: other',
  ]);
});
