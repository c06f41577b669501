/*
 * Takes a custom provider from a refused key to a listed set of models, then checks after a
 * restart which choices were kept. The provider is a local server that the test shuts down
 * half-way, so the order of the steps matters: whatever needs a live answer comes before that.
 */
import { expect, it, onTestFinished } from 'vitest';
import { model, settings } from '#bridge';
import { PROVIDER_ID, startScriptedProvider } from '#tests/provider';
import { launchProgram } from '#tests/running';

it('tests a key, imports live models and keeps them, with the active model, over a restart', async () => {
  const provider = await startScriptedProvider({ key: 'right', models: ['small', 'large'] });
  onTestFinished(provider.close);
  const first = await launchProgram();

  expect(await first.call(model.list)).toHaveLength(82);
  await first.call(settings.set, { customProviders: provider.settings.customProviders });
  const providers = (await first.call(model.listProviders)).map(({ id }) => id);
  // The custom provider is listed after the built-in ones.
  expect([providers.length, providers[0], providers.at(-1)]).toEqual([34, 'deepseek', PROVIDER_ID]);

  const testKey = () => first.call(settings.testProviderKey, PROVIDER_ID);
  // No key is saved yet, so the server answers 401, and the test reports this as a result instead
  // of failing.
  expect(await testKey()).toEqual({ ok: false, reason: 'Provider rejected the key (HTTP 401).' });
  // The machine may have no secret storage.
  await first.call(settings.grantPlaintextConsent);
  await first.call(settings.saveProviderKey, PROVIDER_ID, 'right');
  expect(await testKey()).toEqual({ ok: true, modelCount: 2 });
  // The server offers 'small' first; the answer is sorted by name.
  expect(await first.call(model.listLive, PROVIDER_ID)).toEqual(['large', 'small']);
  await provider.close();
  expect(await testKey()).toEqual({ ok: false, reason: expect.stringMatching(/^Connection refused — /) });

  // The repeated id and the blank one are dropped before counting. The first import therefore
  // reports 1 and 0, not two skipped, and the second reports the one known id as skipped.
  const importTwins = () => first.call(model.importLive, 'ollama', ['qwen3-max', 'qwen3-max', ' ']);
  expect(await importTwins()).toMatchObject({ imported: 1, skipped: 0 });
  expect(await importTwins()).toMatchObject({ imported: 0, skipped: 1 });
  // The retired id below resolves to the default, which alone would not show that it was stored.
  await first.call(model.setActive, 'gpt-5.5');
  expect(await first.call(model.getActive)).toBe('gpt-5.5');
  await first.call(model.setActive, 'deepseek-reasoner');
  await first.stop();

  const second = await launchProgram({ userData: first.userData });
  expect(await second.call(settings.get)).toMatchObject({ defaultModel: 'deepseek-v4-pro' });
  // The stored id has the provider in front, while `apiModelId` keeps the plain name.
  expect((await second.call(model.list)).filter(({ custom }) => custom)).toMatchObject([
    { id: 'ollama:qwen3-max', apiModelId: 'qwen3-max', provider: 'ollama' },
  ]);
  expect(await second.call(settings.hasProviderKey, PROVIDER_ID)).toBe(true);
});
