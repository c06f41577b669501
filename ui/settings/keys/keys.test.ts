/*
 * Drives the settings pages that take keys and checks the outcome in the back end, in the stored
 * settings or in the requests a scripted provider receives. Together the tests cover endpoints,
 * model providers, web search, image generation, and weather and finance sources. Tests that save
 * a key grant plaintext consent first, except the opening one, which is about that very question.
 * Page and back end answer asynchronously, so most results are polled or waited for, and a plain
 * expect follows a step that has already settled.
 */
import { afterEach, expect, test } from 'vitest';
import { currentInfo, imageGen, model, settings, webTools } from '#bridge';
import { type ScriptedProvider, startScriptedProvider } from '#tests/provider';
import { useSettingsView } from '../fixtures/settings-view';

const { view, open, show, dialog, panel, button, field, stored, toasts, focusedName, answer, expectNamedControls } =
  useSettingsView();

const card = (name: string) => panel().getByRole('group', { name, exact: true });
const shows = (name: string, text: string) => card(name).getByText(text, { exact: true }).waitFor();
/**
 * The newest toast comes first. The result is an unfinished poll, so the caller must add a matcher
 * and await it.
 */
const lastToast = () => expect.poll(async () => (await toasts())[0]);
/**
 * Asks the back end, because the page is not given a stored key; null means that none is stored.
 */
const keyOf = (name: string) => view.inBackEnd(({ settings }, name) => settings.getKey(name), name);
const REMOVE = 'Remove custom endpoint "gpu-box"? Its stored key (if any) is deleted too.';

/**
 * Does not wait for an outcome, as some callers expect a refusal; they check the toast or the card
 * themselves.
 */
async function addEndpoint(id: string, baseURL: string): Promise<void> {
  await field('Endpoint id').fill(id);
  await field('Base URL (OpenAI-compatible, ends in /v1)').fill(baseURL);
  await button('Add endpoint').click();
}

/**
 * Started by one test only, hence the optional call when closing.
 */
let other: ScriptedProvider | undefined;
afterEach(() => other?.close());

test('a key reaches its endpoint, and never the next one of that id', async () => {
  // The count of 3 in the test message and the import of "b" further down both rest on this list.
  view.provider.options.models = ['a', 'b', 'c'];
  await open();
  // Starts from empty lists, so that "1 configured" counts just the endpoint added here.
  await view.call(settings.set, { customProviders: [], customModels: [] });
  await show('api');
  // The mixed case is deliberate: the card and the toast are expected to say "gpu-box".
  await addEndpoint('GPU-Box', view.provider.baseURL);
  await lastToast().toBe('gpu-box added');
  await shows('gpu-box', 'No key needed');
  await panel().getByText('1 configured').waitFor();
  await expectNamedControls();

  await field('gpu-box API key').fill(' sk-1 ');
  await button('Save key, gpu-box').click();
  // Cancelling has to leave the draft untouched, spaces included, and send no save request.
  await answer('plaintext', 'Cancel');
  expect(await field('gpu-box API key').inputValue()).toBe(' sk-1 ');
  expect(view.sent(settings.saveProviderKey)).toEqual([]);
  await button('Save key, gpu-box').click();
  await answer('plaintext');
  await shows('gpu-box', 'Stored');
  expect(await field('gpu-box API key').inputValue()).toBe('');
  await button('Test, gpu-box').click();
  await shows('gpu-box', 'gpu-box authenticated (3 models exposed by /v1/models).');
  // The key was typed as " sk-1 ", so this also proves that it was trimmed.
  expect(view.provider.requests.at(-1)?.headers.authorization).toBe('Bearer sk-1');

  await show('models');
  await field('Import from /v1/models:').selectOption('gpu-box');
  await button('Load live models').click();
  await button('Add, b').click();
  await lastToast().toBe('Imported 1 model(s) from gpu-box');
  // Makes the imported model the one in use, so the chat below shows that the endpoint's key is
  // used for chats and not just for the test button.
  await view.call(model.setActive, 'b');
  await open();
  view.provider.script('Hello from the box');
  await view.page.locator('[data-chat-input]').fill('Hello');
  await view.page.keyboard.press('Enter');
  await view.page.getByText('Hello from the box').first().waitFor();
  expect(view.provider.requests.at(-1)).toMatchObject({
    chat: { model: 'b' },
    headers: { authorization: 'Bearer sk-1' },
  });

  await show('api');
  // Fails the key deletion once. The endpoint must then still be listed, which shows that the key
  // is dealt with before the entry is dropped.
  view.refuseNext(settings.deleteProviderKey, 'The key store is locked');
  await button('Remove endpoint, gpu-box').click();
  await answer(REMOVE);
  await lastToast().toBe('Failed to remove endpoint: The key store is locked');
  expect(await stored('customProviders')).toHaveLength(1);
  await button('Remove endpoint, gpu-box').click();
  await answer(REMOVE);
  await card('gpu-box').waitFor({ state: 'detached' });

  // A second server takes over the same id, so its first request reveals whether the old key is
  // still around.
  other = await startScriptedProvider();
  await addEndpoint('gpu-box', other.baseURL);
  await shows('gpu-box', 'No key needed');
  await button('Test, gpu-box').click();
  // "local" is what is sent when no key is stored; "Bearer sk-1" here would mean that the key had
  // outlived its endpoint.
  await expect.poll(() => other?.requests[0]?.headers.authorization).toBe('Bearer local');
});

test('each card deletes the key that it saved, and Enter in its empty field changes nothing', async () => {
  await view.call(settings.grantPlaintextConsent);
  await open();
  // Each case gives the page, the field's label, the name the key is stored under and the question
  // asked before deletion, or undefined where none is. SerpAPI appears twice because two pages
  // edit the same stored key.
  for (const [page, label, name, question] of [
    ['api', 'SerpAPI', 'web_search:serpapi', undefined],
    ['api', 'OpenAI', 'openai', 'Delete the stored OpenAI API key?'],
    ['webTools', 'SerpAPI', 'web_search:serpapi', 'Delete stored serpapi API key?'],
    ['imageGen', 'OpenAI Images', 'image_gen:openai', 'Delete the stored OpenAI Images key?'],
  ] as const) {
    await show(page);
    await field(`${label} API key`).fill(' secret ');
    await view.page.keyboard.press('Enter');
    // Delete becomes enabled by the reload that follows a save, and the draft is cleared before
    // that reload. The field is therefore empty when Enter is pressed next.
    await expect.poll(() => button(`Delete, ${label}`).isEnabled()).toBe(true);
    await field(`${label} API key`).press('Enter');
    // Still the trimmed key, so the second Enter neither erased nor replaced it.
    expect(await keyOf(name)).toBe('secret');
    await button(`Delete, ${label}`).click();
    if (question) await answer(question);
    await expect.poll(() => keyOf(name)).toBeNull();
  }
});

test('Escape closes the dialog after a test that was started by keyboard', async () => {
  await open();
  // Takes the focus before the dialog opens, so that closing it has a known element to give the
  // focus back to.
  await view.page.getByRole('button', { name: 'Automations' }).focus();
  await show('api');
  // The provider now expects a key that the card does not send, so the check ends in the failure
  // toast awaited below.
  view.provider.options.key = 'another';
  await panel()
    .getByRole('button', { name: /^Test,/ })
    .last()
    .press('Enter');
  await lastToast().toContain('key check failed: ');
  await view.page.keyboard.press('Escape');
  await dialog().waitFor({ state: 'detached' });
  expect(await focusedName()).toBe('Automations');
});

test('endpoints that the back end would ignore are refused, and presets leave edits alone', async () => {
  // An address set beforehand, which the LM Studio preset must not replace.
  await view.call(settings.set, { providerBaseUrlOverrides: { lmstudio: 'http://box:1/v1' } });
  await open('api');
  // The third case relies on a gpu-box endpoint being stored already. "OpenAI" is lowercased
  // before the check, so the refusal names "openai"; "-box" breaks the id pattern, and "box:8000"
  // lacks an http scheme.
  for (const [id, address, refusal] of [
    ['encryption', 'http://box', 'Provider id "encryption" already exists'],
    ['OpenAI', 'http://box', 'Provider id "openai" already exists'],
    ['gpu-box', 'http://box', 'Provider id "gpu-box" already exists'],
    ['-box', 'http://box', 'Endpoint id must be lowercase letters, digits, and dashes (e.g. gpu-box)'],
    ['box', 'box:8000', 'Base URL must start with http:// or https://'],
  ] as const) {
    await addEndpoint(id, address);
    await lastToast().toBe(refusal);
  }
  await button('LM Studio').click();
  await lastToast().toBe('LM Studio already has a custom base URL; left as-is.');
  // Neither the refusals nor the preset may have led the page to write a setting.
  expect(view.sent(settings.set)).toEqual([]);

  // In one tick, so that each would write back the list as it was before the other.
  await field('Base URL (OpenAI-compatible, ends in /v1)').fill('HTTP://box/');
  // The id field still holds "box" from the last refusal, which is why just the address was filled
  // in again.
  await panel().evaluate((page) => {
    // Buttons are clicked in page order, presets before the form, hence "unsloth" ahead of "box"
    // in the list expected below. Ollama is built in and changes the address setting instead.
    for (const button of page.querySelectorAll('button')) {
      if (['Ollama', 'Unsloth Studio', 'Add endpoint'].includes(button.textContent)) button.click();
    }
  });
  await expect
    .poll(() => stored('customProviders'))
    .toMatchObject([{ id: 'gpu-box' }, { id: 'unsloth' }, { label: 'box' }]);

  // The pattern is case-sensitive and tied to the end of the name, so it passes over the "Base URL
  // (…)" field of the new endpoint form.
  await panel()
    .getByRole('textbox', { name: /base URL$/ })
    .fill(' http://gateway/v1// ');
  await view.page.keyboard.press('Enter');
  // An exact comparison: the earlier address is unchanged, the preset's was added, and the typed
  // one lost its spaces and trailing slashes.
  await expect
    .poll(() => stored('providerBaseUrlOverrides'))
    .toEqual({ lmstudio: 'http://box:1/v1', ollama: 'http://127.0.0.1:11434/v1', freellmapi: 'http://gateway/v1' });
});

test('a typed finance key stays with its provider, and deleting a key leaves the weather working', async () => {
  await view.call(settings.grantPlaintextConsent);
  // Gives Weather a stored key to begin with, which the deletion at the end needs.
  await view.call(currentInfo.setProvider, 'weather', 'openweather', { apiKey: 'old' });
  await open('currentInfo');
  await shows('Weather', 'Key stored');
  await expectNamedControls();
  await field('Provider, Finance').selectOption('alphavantage');
  // Left unsaved while Weather is saved, to show that saving one card keeps the draft of the
  // other.
  await field('Alpha Vantage API key').fill('av-1');
  await field('Provider, Weather').selectOption('open-meteo');
  await button('Save, Weather').click();
  await shows('Weather', 'No key required');
  await button('Save, Finance').click();
  await shows('Finance', 'Key stored');
  // The key belongs to the provider chosen when it was typed; finnhub must not have received it.
  expect([await keyOf('finance:alphavantage'), await keyOf('finance:finnhub')]).toEqual(['av-1', null]);

  // Selected but not saved, which is enough to reach the key still stored for it. After the
  // deletion the selection falls back to open-meteo, which needs no key.
  await field('Provider, Weather').selectOption('openweather');
  await button('Delete key, Weather').click();
  await answer('Delete the stored weather API key?');
  await expect.poll(() => field('Provider, Weather').inputValue()).toBe('open-meteo');
  expect(await keyOf('weather:openweather')).toBeNull();
  expect(await stored('currentInfo')).toEqual({ financeProvider: 'alphavantage', weatherProvider: 'open-meteo' });
});

test('the SearXNG address outlasts a reload while typed, and another provider once saved', async () => {
  await view.call(settings.grantPlaintextConsent);
  await open('webTools');
  // Stays unsaved while the Brave key is stored, so that "Save endpoint" further down finds it
  // only if the draft outlived that reload.
  await field('SearXNG endpoint').fill('http://127.0.0.1:8888');
  await field('Brave Search API key').fill('brave-1');
  await view.page.keyboard.press('Enter');
  await shows('Brave Search', 'Active');
  await button('Save endpoint').click();
  await shows('SearXNG', 'Current: http://127.0.0.1:8888');
  await expectNamedControls();

  // Tavily has no key here, so testing it reports that nothing is configured.
  await button('Use this provider, Tavily').click();
  await shows('Tavily', 'Active');
  await button('Test active adapter').click();
  await panel().getByText('No web search provider configured.').waitFor();
  await button('Use this provider, SearXNG').click();
  await shows('SearXNG', 'Active');
  // The address was kept while another provider was active.
  expect(await view.call(webTools.getProvider)).toMatchObject({ searxngEndpoint: 'http://127.0.0.1:8888' });
});

test('the image page shows the current model, and every change keeps the chosen size', async () => {
  await view.call(settings.grantPlaintextConsent);
  // The stored model is not among the options expected below, which hold just the current default.
  await view.call(settings.set, { imageGen: { provider: 'openai', model: 'dall-e-3', size: '1536x1024' } });
  await open('imageGen');
  await expect.poll(() => field('Canvas size').inputValue()).toBe('1536x1024');
  expect(await field('Model').locator('option').allTextContents()).toEqual(['gpt-image-2 (default)']);
  await expectNamedControls();

  // Changed before the provider, so the final check shows whether the size survives both the
  // switch and the saving of a key.
  await field('Canvas size').selectOption('auto');
  await field('Provider').selectOption('stability');
  await field('Stability AI API key').fill('st-1');
  await button('Save key, Stability AI').click();
  await button('Test').click();
  await panel().getByText('No image generation provider configured. Save an API key first.').waitFor();
  // Compared exactly: the model follows the new provider, while the size stays "auto".
  expect(await view.call(imageGen.getProvider)).toEqual({
    provider: 'stability',
    model: 'stable-diffusion-xl',
    size: 'auto',
    hasKey: true,
  });
});
