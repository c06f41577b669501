/*
 * Sends requests through the settings channels and checks what comes of them: the answers, the
 * files on disk, the recorded events and the requests that reach the test provider. `desktop.call`
 * gives the bare result and rejects on failure, while `desktop.ask` gives an answer with `success`
 * and `error`, which suits tests that collect several refusals. The settings handlers are
 * registered before each test; a test that needs the model channels registers those itself.
 */
import { lstatSync, readFileSync, symlinkSync, unlinkSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { DEFAULT_APP_SETTINGS, FIXED_KEY_NAMES, model, settings } from '#bridge';
import { listEvents } from '#services/event-log';
import { getKey, patchSettings, readSettings, setKey, settingsPath } from '#services/settings';
import { useDatabase } from '#tests/database';
import { useProvider } from '#tests/provider';
import { registerModelHandlers } from '../models/handlers';
import { registerSettingsHandlers } from './settings-handlers';

const desktop = useDatabase();
const provider = useProvider();
beforeEach(registerSettingsHandlers);

const updates = () => listEvents({ type: 'settings.updated' }).map(({ payload }) => payload);

describe('settings', () => {
  it('writes a change over the defaults and records its keys, not its values', async () => {
    const before = { ...DEFAULT_APP_SETTINGS, ...provider.settings };
    expect(await desktop.call(settings.get)).toEqual(before);

    // All four members are sent, yet the event below names only `theme` and `apiKey` as changed.
    // The other two show up under `partialKeys` alone.
    const partial = { apiKey: 'secret', fontSize: 14, modelConfig: {}, theme: 'light' };
    await desktop.call(settings.set, partial);
    // Neither a repeat of the same change nor a list, a number or null may add an event: the
    // single one expected below belongs to the first call. The cast gets the wrong types past the
    // compiler.
    for (const noChange of [partial, [1], 7, null]) await desktop.call(settings.set, noChange as never);

    expect(readSettings()).toEqual({ ...before, ...partial });
    expect(updates()).toEqual([
      { changedKeys: ['theme', 'apiKey'], sensitiveChanged: ['apiKey'], partialKeys: Object.keys(partial) },
    ]);
  });

  it('drops reserved names and what is nested too deeply', async () => {
    // Wraps the core in that many lists: `nested(2, 'x')` is `[['x']]`, and with 0 levels it is
    // the core itself.
    const nested = (levels: number, core: unknown): unknown => (levels ? [nested(levels - 1, core)] : core);
    // Parsed from text because `JSON.parse` makes `__proto__` an ordinary own member, whereas an
    // object literal would set the prototype and leave nothing to drop.
    const hostile = JSON.parse('{"__proto__": {"a": 1}, "rag": [{"constructor": 1, "prototype": 2, "kept": 3}]}');

    // Fifteen lists around a text are kept whole. With sixteen the lists stay, but the text inside
    // them becomes null.
    await desktop.call(settings.set, { ...hostile, deep: nested(15, 'kept'), deeper: nested(16, 'cut') });

    // Checks the raw text, since `toMatchObject` below would overlook extra members. The pattern
    // `proto` covers `prototype` as well.
    expect(readFileSync(settingsPath(), 'utf8')).not.toMatch(/proto|constructor/);
    expect(readSettings()).toMatchObject({ rag: [{ kept: 3 }], deep: nested(15, 'kept'), deeper: nested(16, null) });
  });

  it('neither answers defaults for a file that it cannot read, nor writes over it', async () => {
    // The model channels change the same settings file, so they have to refuse in the same way.
    registerModelHandlers();
    // A link to itself is unreadable even for root, and a rename would replace it.
    unlinkSync(settingsPath());
    symlinkSync(settingsPath(), settingsPath());

    const answers = await Promise.all([
      desktop.ask(settings.get),
      desktop.ask(settings.set, { theme: 'light' }),
      desktop.ask(model.setActive, 'gpt-5.5'),
      desktop.ask(model.addCustom, { id: 'm', name: 'M', provider: 'ollama' }),
      desktop.ask(model.removeCustom, 'm'),
      desktop.ask(model.importLive, 'ollama', ['m']),
    ]);

    for (const answer of answers) expect(answer).toEqual({ success: false, error: expect.stringContaining('ELOOP') });
    // `lstatSync` looks at the link itself; `statSync` would follow it and fail.
    expect(lstatSync(settingsPath()).isSymbolicLink()).toBe(true);
    expect(updates()).toEqual([]);
  });
});

describe('keys', () => {
  it('uses a saved key from the next request on, and no longer once it is deleted', async () => {
    const test = () => desktop.call(settings.testProviderKey, 'gpu-box');
    await test();
    await desktop.call(settings.saveProviderKey, 'gpu-box', 'mine');
    await test();
    expect(await desktop.call(settings.hasProviderKey, 'gpu-box')).toBe(true);
    await desktop.call(settings.deleteProviderKey, 'gpu-box');
    await test();

    // `local` is what goes out while no key is stored for this endpoint, so it appears before the
    // save and again after the deletion.
    const sent = provider.requests.map(({ headers }) => headers.authorization);
    expect(sent).toEqual(['Bearer local', 'Bearer mine', 'Bearer local']);
  });

  it('serves DeepSeek through the channels that name no provider', async () => {
    patchSettings({ providerBaseUrlOverrides: { deepseek: provider.baseURL } });
    provider.options.key = 'right';
    // The pair reads: a key is stored, and the provider accepts it. A wrong key gives `[true,
    // false]`, so saving does not depend on the key being valid.
    const state = async () => [await desktop.call(settings.hasApiKey), await desktop.call(settings.testApiKey)];

    await desktop.call(settings.saveApiKey, 'wrong');
    expect(await state()).toEqual([true, false]);
    await desktop.call(settings.saveApiKey, 'right');
    expect(await state()).toEqual([true, true]);
    expect((await desktop.call(settings.listProviderKeys))[0]).toEqual({
      id: 'deepseek',
      label: 'DeepSeek',
      docsUrl: 'https://platform.deepseek.com/api_keys',
      keyOptional: false,
      baseURL: provider.baseURL,
      baseUrlConfigurable: false,
      hasKey: true,
    });
    await desktop.call(settings.deleteApiKey);
    expect(await state()).toEqual([false, false]);
  });

  it('keeps the keys of the search services that need one', async () => {
    await desktop.call(settings.saveSearchProviderKey, 'brave', 'first');
    await desktop.call(settings.saveSearchProviderKey, 'tavily', 'second');
    await desktop.call(settings.deleteSearchProviderKey, 'brave');

    // Read straight from the key store, where search keys carry the prefix `web_search:` before
    // the service's id.
    expect(getKey('web_search:tavily')).toBe('second');
    expect(await desktop.call(settings.listSearchProviderKeys)).toMatchObject([
      { id: 'brave', hasKey: false },
      { id: 'tavily', hasKey: true },
      { id: 'serpapi', hasKey: false },
    ]);
    await expect(desktop.call(settings.saveSearchProviderKey, 'duckduckgo', 'key')).rejects.toThrow(
      'Unknown search provider: duckduckgo',
    );
  });

  it('stores plain text only after consent', async () => {
    desktop.secrets.unlocked = false;
    const save = () => desktop.call(settings.saveGoogleCredentials, 'id', 'secret');
    expect(await desktop.call(settings.isEncryptionAvailable)).toBe(false);
    // Id and secret are two entries of the key store. The refusal is the one thrown by `setKey`,
    // and it names the entry that was being written.
    await expect(save()).rejects.toThrow("Refusing to write 'google-client-id' key as plaintext");

    await desktop.call(settings.grantPlaintextConsent);
    await save();
    expect(await desktop.call(settings.hasPlaintextConsent)).toBe(true);
    expect([getKey('google-client-id'), getKey('google-client-secret')]).toEqual(['id', 'secret']);
  });

  it('reaches no other secret, even through an endpoint named after it', async () => {
    // The fixed names plus one example of each prefixed kind, all of them stored in the same keys
    // file as the provider keys.
    const names = [...FIXED_KEY_NAMES, 'web_search:brave', 'mcp-oauth:server:tokens', 'finance:finnhub'];
    for (const name of names) setKey(name, 'secret');
    const keysFile = () => readFileSync(join(desktop.userData, 'keys.json'), 'utf8');
    const before = keysFile();
    // Custom endpoints that bear the names of secrets: if an endpoint's id were used unchecked as
    // a key name, a test request would send that secret to its address.
    await desktop.call(settings.set, { customProviders: names.map((id) => ({ id, baseURL: provider.baseURL })) });

    for (const name of names) {
      const answers = await Promise.all([
        desktop.ask(settings.testProviderKey, name),
        desktop.ask(settings.hasProviderKey, name),
        desktop.ask(settings.saveProviderKey, name, 'other'),
        desktop.ask(settings.deleteProviderKey, name),
        desktop.ask(settings.saveSearchProviderKey, name, 'other'),
        desktop.ask(settings.deleteSearchProviderKey, name),
      ]);
      for (const answer of answers)
        expect(answer).toEqual({ success: false, error: expect.stringMatching(/^Unknown/) });
    }
    // Compares the whole file, so an overwritten, added or deleted entry would show.
    expect(keysFile()).toBe(before);
    expect(provider.requests).toEqual([]);
  });
});
