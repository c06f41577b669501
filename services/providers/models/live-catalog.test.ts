/*
 * Tests the live model list, the key test and the catalog check together, from the stored key down
 * to the HTTP request. A scripted provider on this machine plays every service: the replaced
 * `fetch` sends requests there unless a test has set an answer for the host. Tests first store a
 * key and script the replies, then compare both the result and the requests that arrived.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { patchSettings, setKey } from '#services/settings';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { CONNECTION_REFUSED_HINT } from '../endpoints/provider-errors';
import { PROVIDERS } from '../endpoints/provider-table';
import { validateProviderKeyDetailed } from '../keys/validate-key';
import { listLiveModelIds } from './live-catalog';
import { MODEL_CATALOG } from './model-catalog';
import { verifyCatalog } from './verify-catalog';

useDatabase();
const provider = useProvider();

/** Answers of single hosts. Every other request goes to the scripted provider, so none leaves the machine. */
const hosts = new Map<string, Response>();

beforeEach(() => {
  hosts.clear();
  // Taken before the spy replaces it, or the fallback below would call itself without end.
  const realFetch = fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (address, init) => {
    const { host, pathname, search } = new URL(String(address));
    // Only the host is swapped. Path and query survive, so a test can still check that siliconflow
    // was asked for `/v1/models?type=text`. A prepared response can have its body read just once,
    // so each serves a single request.
    return hosts.get(host) ?? realFetch(new URL(pathname + search, provider.baseURL), init);
  });
});

function hostAnswers(providerId: string, response: Response): void {
  // With three characters this key is below the minimum of `hideKey`, which therefore leaves the
  // word "key" in error messages alone.
  setKey(providerId, 'key');
  hosts.set(new URL(PROVIDERS.get(providerId)!.baseURL).host, response);
}

const REJECTED = { ok: false, reason: 'Provider rejected the key (HTTP 401).' };

describe('live model list', () => {
  // Six rows that must shrink to two ids: ` a ` is trimmed into a duplicate of `a`, and the blank,
  // the number and the null are dropped. `B` comes first because the default sort puts capitals
  // before small letters.
  const rows = [{ id: 'a' }, { id: ' a ' }, { id: 'B' }, { id: ' ' }, { id: 7 }, null];
  const deepinfraRows = [
    { model_name: 'a', type: 'text-generation', deprecated: null },
    { model_name: 'B', reported_type: 'text-generation' },
    { model_name: 'old', type: 'text-generation', deprecated: 0 },
    { model_name: 'vectors', type: 'embeddings' },
  ];
  const bearer = { authorization: 'Bearer key' };

  it.each([
    ['groq', '/openai/v1/models', { data: rows }, bearer],
    ['together', '/v1/models', rows, bearer],
    ['anthropic', '/v1/models', { data: rows }, { ...bearer, 'x-api-key': 'key', 'anthropic-version': '2023-06-01' }],
    ['github-models', '/catalog/models', rows, bearer],
    ['siliconflow', '/v1/models?type=text', { data: rows }, bearer],
    ['reka', '/v1/models', rows, { 'x-api-key': 'key' }],
    ['deepinfra', '/models/list', deepinfraRows, {}],
  ])('asks %s at %s', async (id, path, body, credentials) => {
    setKey(id, 'key');
    provider.options.models = { status: 200, body };

    expect(await listLiveModelIds(id)).toEqual(['B', 'a']);

    const request = provider.requests[0]!;
    const sent = Object.entries(request.headers).filter(([name]) => /authorization|api-key|anthropic/.test(name));
    // Compares the whole set of credential headers, so a key sent in one header too many fails as
    // well. The public list of deepinfra must get none.
    expect([request.path, Object.fromEntries(sent)]).toEqual([path, credentials]);
  });
});

describe('key test', () => {
  it.each([
    ['counts the live models', 'groq', ['a', 'b'], { ok: true, modelCount: 2 }],
    ['accepts a list without data', 'groq', { status: 200, body: {} }, { ok: true, modelCount: 0 }],
    ['reports a rejected key', 'groq', { status: 401 }, REJECTED],
    ['reports a key that a catalog address rejects', 'reka', { status: 401 }, REJECTED],
    ['has no model to probe with', 'gpu-box', { status: 500, message: 'Down' }, { ok: false, reason: '500 Down' }],
  ])('%s, in one request', async (_, id, models, result) => {
    setKey(id, 'key');
    provider.options.models = models;
    expect(await validateProviderKeyDetailed(id)).toEqual(result);
    // A rejected listing must not be followed by a chat, and a server error must not be retried,
    // which the library does by default. `gpu-box` has no catalog row, so its test ends with the
    // listing error.
    expect(provider.requests).toHaveLength(1);
  });

  // The expected model is the provider's first `flash` row, or its first row if it has none:
  // `gpt-5.6-luna` for openai, but `glm-5.2` for zhipu. An answer without a message, as in the
  // zhipu case, fails without a reason.
  it.each([
    ['perplexity', 'ok', { model: 'sonar', max_tokens: 1 }, { ok: true }],
    ['openai', 'ok', { model: 'gpt-5.6-luna', max_completion_tokens: 1 }, { ok: true }],
    ['groq', { status: 401 }, { model: 'llama-3.1-8b-instant', max_tokens: 1 }, REJECTED],
    ['zhipu', { status: 200, body: {} }, { model: 'glm-5.2', max_tokens: 1 }, { ok: false }],
    [
      'xai',
      { status: 402, message: 'No credit' },
      { model: 'grok-4.5', max_tokens: 1 },
      { ok: false, reason: expect.stringContaining('402 No credit') },
    ],
  ])('probes %s with a chat when there is no list', async (id, reply, request, result) => {
    setKey(id, 'key');
    // Not found says nothing about the key, so the test goes on to the chat. Perplexity gets there
    // without asking, as its list is marked unsupported.
    provider.options.models = { status: 404 };
    provider.script(reply);
    expect(await validateProviderKeyDetailed(id)).toEqual(result);
    expect(provider.chats).toEqual([{ ...request, messages: [{ role: 'user', content: 'ok' }] }]);
  });

  it.each([
    ['openrouter', ['b', 'a']],
    ['deepinfra', { status: 200, body: [{ model_name: 'a', type: 'text-generation' }] }],
  ])('does not trust the public list of %s', async (id, models) => {
    setKey(id, 'key');
    provider.options.models = models;
    // One reply for each of the two calls below. The 401 condemns the key, while the 400 is blamed
    // on the model, so the key passes. The probe uses `a`, the first id after sorting.
    provider.script({ status: 401 }, { status: 400 });
    expect(await validateProviderKeyDetailed(id)).toEqual(REJECTED);
    expect(await validateProviderKeyDetailed(id)).toEqual({ ok: true, modelCount: expect.any(Number) });
    expect(provider.chats[0]).toMatchObject({ model: 'a', max_tokens: 1 });
  });

  it('does not take a web page for a model list', async () => {
    // Parsing the page as JSON throws, and without a catalog row for ollama there is no chat that
    // could still make the key pass.
    hostAnswers('ollama', new Response('<html>Sign in</html>'));
    expect(await validateProviderKeyDetailed('ollama')).toMatchObject({ ok: false });
  });

  it('gives up on a provider that stays silent', async () => {
    setKey('groq', 'key');
    vi.useFakeTimers();
    vi.mocked(fetch).mockImplementation(async (_, init) => {
      const signal = init!.signal!;
      return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)));
    });
    const result = validateProviderKeyDetailed('groq');
    // Covers two waits of 30,000 ms in a row: the listing, then the chat probe that follows
    // because a time-out is neither a rejection nor a refused connection.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await result).toEqual({ ok: false, reason: 'Request timed out.' });
  });

  it('tells a missing key from a closed port', async () => {
    await provider.close();
    expect(await validateProviderKeyDetailed('deepinfra')).toEqual({
      ok: false,
      reason: 'DeepInfra API key not configured. Add one in Settings → API Keys.',
    });
    // Ollama gets as far as the closed port without a key and fails at the listing. Perplexity has
    // no list to ask, so there the chat probe meets the closed port.
    setKey('perplexity', 'key');
    for (const id of ['ollama', 'perplexity']) {
      expect(await validateProviderKeyDetailed(id)).toEqual({ ok: false, reason: CONNECTION_REFUSED_HINT });
    }
  });
});

it('verifies the catalog against whatever each provider answers', async () => {
  // `deepseek-v4-pro` sorts behind all 599 others and so falls outside the 500 ids that are
  // reported. It must still count as verified, which proves that matching uses the full list.
  const manyIds = [...Array.from({ length: 599 }, (_, n) => `a-${n}`), 'deepseek-v4-pro'];
  hostAnswers('deepseek', Response.json({ data: manyIds.map((id) => ({ id })) }));
  hostAnswers('xai', new Response('', { status: 403 }));
  hostAnswers('groq', new Response('', { status: 405 }));
  hostAnswers('reka', new Response('', { status: 503, statusText: 'Service Unavailable' }));
  // A custom model must not appear among the results, which are compared with the catalog ids
  // alone.
  patchSettings({ customModels: [{ id: 'mine', provider: 'deepseek' }] });

  const { providers, models } = await verifyCatalog();

  expect(providers.map((entry) => entry.provider)).toEqual([...PROVIDERS.keys(), 'gpu-box']);
  expect(providers[0]).toMatchObject({ status: 'ok', liveCount: 600, liveIds: manyIds.sort().slice(0, 500) });
  expect(models.map(({ modelId }) => modelId)).toEqual(MODEL_CATALOG.map(({ id }) => id));
  expect(Object.fromEntries(models.map(({ modelId, status, reason }) => [modelId, [status, reason]]))).toMatchObject({
    'deepseek-v4-pro': ['verified', undefined],
    'deepseek-v4-flash': ['missing', `Provider's /v1/models response did not include "deepseek-v4-flash".`],
    'gpt-5.5': ['no-key', 'Add a OpenAI key in Settings → API Keys to verify.'],
    'grok-4.5': ['auth-failed', 'Provider rejected the key (HTTP 403).'],
    'groq-gpt-oss-20b': ['unsupported-endpoint', expect.stringContaining('does not expose /v1/models (HTTP 405)')],
    sonar: ['unsupported-endpoint', 'Perplexity (Sonar) does not expose a compatible chat model catalog.'],
    'reka-edge': ['error', 'Model catalog request failed (HTTP 503 Service Unavailable).'],
  });
});
