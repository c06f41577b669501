/*
 * Tests how model ids resolve, how the list is built, and how custom models are added, removed and
 * imported. The tests write settings directly, then call the handlers through `desktop` or ask
 * `resolveModel`, and compare the answer with what is stored. The handlers are registered before
 * each test, since the calls depend on them.
 */
import { existsSync } from 'node:fs';
import { beforeEach, describe, expect, it } from 'vitest';
import { type CustomModelInput, model } from '#bridge';
import { deleteKey, patchSettings, readSettings, setKey, settingsPath, updateSettings } from '#services/settings';
import { useDatabase } from '#tests/database';
import { providerChatExtras } from '../chat/extras';
import { PROVIDERS } from '../endpoints/provider-table';
import { registerModelHandlers } from './handlers';
import { MODEL_CATALOG, RETIRED_MODEL_MAP } from './model-catalog';
import { resolveModel } from './resolve-model';

const desktop = useDatabase();
beforeEach(registerModelHandlers);

/**
 * Filters instead of finding the first match, so a duplicate id shows up as a second element and
 * an absent one as an empty array.
 */
const listed = async (id: string) => (await desktop.call(model.list)).filter((entry) => entry.id === id);

describe('resolution', () => {
  it('has a catalog whose ids are unique and whose references hold', () => {
    const ids = MODEL_CATALOG.map(({ id }) => id);
    expect(new Set(ids).size).toBe(ids.length);
    expect(MODEL_CATALOG.filter(({ provider }) => !PROVIDERS.has(provider))).toEqual([]);
    // Fails when a replacement is not in the catalog, and also when a retired id is still there,
    // because a catalog row of that id wins over the map.
    for (const [retired, replacement] of RETIRED_MODEL_MAP) expect(resolveModel(retired).id).toBe(replacement);
    // `toBe` compares identity: the alias and the real id must lead to the same descriptor object.
    expect(resolveModel('openrouter-auto')).toBe(resolveModel('openrouter/auto'));
  });

  // The first two names exist on every plain object, so a lookup by property would find them. The
  // leading space shows that ids are compared untrimmed.
  it.each(['constructor', '__proto__', ' deepseek-v4-pro', ''])('knows no model %j', (id) => {
    // An entry without an id is described with the id '', so the empty id would resolve to it if
    // such entries were not filtered out.
    patchSettings({ customModels: [{ provider: 'ollama' }] });
    expect(() => resolveModel(id)).toThrow(
      `Unknown model '${id}'. Select an available model or restore its custom configuration.`,
    );
  });

  it('lets a custom model shadow a built-in one, even when its provider is gone', () => {
    patchSettings({
      customModels: [
        { id: 'deepseek-v4-pro', provider: 'ollama' },
        { id: 'qwen3-max', provider: 'gone' },
      ],
    });
    // `toEqual` ignores undefined members. No catalog row has this provider and API id together,
    // so the reasoning flag and limits stay undefined and need no mention here.
    expect(resolveModel('deepseek-v4-pro')).toEqual({
      id: 'deepseek-v4-pro',
      name: 'deepseek-v4-pro',
      provider: 'ollama',
      apiModelId: 'deepseek-v4-pro',
      contextWindow: 65_536,
      supportsTools: false,
      supportsVision: false,
      tier: 'pro',
      description: 'Custom model.',
    });
    // The catalog has a model of this id too, but the custom entry must fail instead of giving way
    // to it.
    expect(() => resolveModel('qwen3-max')).toThrow(
      "Model provider 'gone' is unavailable. Restore the provider or select another model.",
    );
  });

  it('gives the copy of a built-in model its reasoning flag and limits, unless it states its own', async () => {
    // Inheritance goes by provider and `apiModelId`, not by `id`, so both entries below match the
    // same catalog row.
    const copy = { name: 'Copy', provider: 'minimax', apiModelId: 'MiniMax-M3', contextWindow: 1000 };
    // The two `false` values must survive: only a missing or non-boolean flag falls back to the
    // catalog.
    const own = { isReasoner: false, defaultMaxTokens: 99, reasoningCapOnToolUse: false };
    patchSettings({
      customModels: [
        { ...copy, id: 'copy' },
        { ...copy, ...own, id: 'own' },
      ],
    });
    const inherited = { isReasoner: true, defaultMaxTokens: 16_384, reasoningCapOnToolUse: true };
    expect(resolveModel('copy')).toMatchObject(inherited);
    expect(resolveModel('own')).toMatchObject(own);
    // The list takes over the inherited reasoning flag but not the token limits, which stay with
    // resolution.
    expect(await listed('copy')).toEqual([{ ...copy, id: 'copy', isReasoner: true, custom: true }]);
  });

  it('sees every change at once, however quickly they follow each other', async () => {
    // Each round reads straight after a write; repeating it gives a stale read many chances to
    // show.
    for (let round = 0; round < 200; round++) {
      await desktop.call(model.addCustom, { id: 'm1', name: 'M', provider: 'ollama' });
      expect(resolveModel('m1').provider).toBe('ollama');
      await desktop.call(model.removeCustom, 'm1');
      expect(() => resolveModel('m1')).toThrow('Unknown model');
    }
  });

  // Each row holds a model id, the stored settings and the expected extras. 'Price' matches no
  // sort because case counts, and a fallback equal to the model itself is dropped. In the fourth
  // row only 'b' is left, once the model's own id, the repeat, the number and the empty string are
  // gone.
  it.each([
    ['minimax-m3', {}, { reasoning_split: true }],
    ['gpt-5.5', { openrouterFallbacks: ['b'] }, {}],
    ['openrouter/auto', { openrouterFallbacks: ['openrouter/auto'], openrouterProviderSort: 'Price' }, {}],
    ['openrouter/auto', { openrouterFallbacks: [' openrouter/auto ', 'b', ' b', 7, ''] }, { models: ['b'] }],
    ['openrouter/auto', { openrouterProviderSort: 'price' }, { provider: { sort: 'price' } }],
    [
      'openrouter/auto',
      { openrouterProviderOrder: ['x', 'y'], openrouterProviderIgnore: ['z'] },
      { provider: { order: ['x', 'y'], ignore: ['z'] } },
    ],
  ])('builds the request extras of %s under %j', (id, stored, extras) => {
    // Replaces the whole record, so nothing but the row's own settings takes part.
    updateSettings(() => stored);
    expect(providerChatExtras(resolveModel(id))).toEqual(extras);
  });
});

describe('requests', () => {
  // With nothing stored the default applies, a retired id is answered by its replacement, and an
  // id that does not resolve comes back unchanged.
  it.each([
    [undefined, 'deepseek-v4-pro'],
    ['deepseek-chat', 'deepseek-v4-flash'],
    ['vanished', 'vanished'],
  ])('answers the stored active model %j as %s', async (defaultModel, active) => {
    patchSettings({ defaultModel });
    expect(await desktop.call(model.getActive)).toBe(active);
    // Asking must not write: 'deepseek-chat' stays on file although the answer was
    // 'deepseek-v4-flash'.
    expect(readSettings().defaultModel).toBe(defaultModel);
  });

  it('replaces a built-in model by a custom one until that is removed, and keeps the rest of the file', async () => {
    // Neither custom entry can be listed, but both must outlast the edits below.
    const kept = { unknownKey: 1, customModels: [null, { id: 'nameless' }] };
    updateSettings(() => kept);
    const builtIn = await listed('qwen3-max');
    expect(builtIn[0]).not.toHaveProperty('apiModelId');

    await desktop.call(model.addCustom, { id: 'qwen3-max', name: 'First', provider: 'lmstudio' });
    // The id is trimmed before comparison, so this replaces 'First' instead of adding a second
    // entry. A context window of 0 is not positive and becomes 65,536.
    await desktop.call(model.addCustom, { id: ' qwen3-max ', name: ' Mine ', provider: 'ollama', contextWindow: 0 });
    expect(await listed('qwen3-max')).toEqual([
      {
        id: 'qwen3-max',
        name: 'Mine',
        apiModelId: 'qwen3-max',
        provider: 'ollama',
        contextWindow: 65_536,
        supportsTools: false,
        supportsVision: false,
        custom: true,
      },
    ]);
    expect(await listed('nameless')).toEqual([]);

    await desktop.call(model.removeCustom, 'qwen3-max');
    expect(await listed('qwen3-max')).toEqual(builtIn);
    // The null, the nameless entry and the unknown key are all still there after two additions and
    // a removal.
    expect(readSettings()).toEqual(kept);
  });

  it('writes nothing for a request that it refuses', async () => {
    const add = (input: Partial<CustomModelInput>) => desktop.call(model.addCustom, input as CustomModelInput);
    await expect(add({ id: ' ' })).rejects.toThrow('Model id is required');
    await expect(add({ id: 'm' })).rejects.toThrow('Model display name is required');
    await expect(add({ id: 'm', name: 'M' })).rejects.toThrow("Model provider '' is unavailable.");
    await expect(desktop.call(model.setActive, 'nope')).rejects.toThrow("Unknown model 'nope'.");
    await expect(desktop.call(model.importLive, 'nope', [])).rejects.toThrow('Unknown provider: nope');
    await expect(desktop.call(model.importLive, 'ollama', 'm' as never)).rejects.toThrow('Model ids must be an array.');
    // Nothing was stored earlier in this test, so a file here would mean that one of the refused
    // requests had written.
    expect(existsSync(settingsPath())).toBe(false);

    // An object in place of the list makes the change throw inside the update, and the stored
    // value must come through untouched.
    updateSettings(() => ({ customModels: { id: 'mine' } }));
    await expect(desktop.call(model.importLive, 'ollama', ['m'])).rejects.toThrow('is not a list');
    expect(readSettings()).toEqual({ customModels: { id: 'mine' } });
  });

  it('offers OpenRouter Auto while there is a key and no custom model in its place', async () => {
    setKey('openrouter', 'key');
    expect(await listed('openrouter/auto')).toMatchObject([{ name: 'OpenRouter Auto', custom: true }]);
    deleteKey('openrouter');
    expect(await listed('openrouter/auto')).toEqual([]);

    setKey('openrouter', 'key');
    await desktop.call(model.addCustom, { id: 'openrouter/auto', name: 'Mine', provider: 'openrouter' });
    // The array must match in length as well, so this also proves that OpenRouter Auto is not
    // listed beside the custom model.
    expect(await listed('openrouter/auto')).toMatchObject([{ name: 'Mine' }]);
  });

  it('imports live ids without taking over an id that means something already', async () => {
    patchSettings({
      customModels: [
        { id: 'm', provider: 'ollama' },
        { id: 'openrouter:m', provider: 'ollama' },
        { id: 'had', provider: 'openrouter' },
      ],
    });
    // 'had' is already stored for this provider and 'openrouter/auto' is taken, which makes the
    // two skipped. The other ids that already mean something get a provider prefix, and 'm' also a
    // number, since 'openrouter:m' is in use.
    const ids = ['fresh', 'had', 'openrouter/auto', 'openrouter-auto', 'deepseek-chat', 'm'];

    const { imported, skipped, models } = await desktop.call(model.importLive, 'openrouter', ids);

    expect({ imported, skipped }).toEqual({ imported: 4, skipped: 2 });
    // The three entries stored above have no name or context window, so only the imported ones are
    // listed.
    expect(models.filter(({ custom }) => custom).map(({ id, apiModelId }) => [id, apiModelId])).toEqual([
      ['fresh', 'fresh'],
      ['openrouter:openrouter-auto', 'openrouter-auto'],
      ['openrouter:deepseek-chat', 'deepseek-chat'],
      ['openrouter:m:2', 'm'],
    ]);
  });

  it('imports at most 2000 ids at a time', async () => {
    const ids = Array.from({ length: 2500 }, (_, n) => `model-${n}`);
    // The 500 ids beyond the limit are not counted as skipped.
    expect(await desktop.call(model.importLive, 'ollama', ids)).toMatchObject({ imported: 2000, skipped: 0 });
  });
});
