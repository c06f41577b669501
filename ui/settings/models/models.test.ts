/*
 * Drives the model settings through the page as a user would, and checks the outcome in the stored
 * settings, the model list, the toasts and the requests a scripted provider received. Each test
 * opens the settings itself and sets up the models it needs through the bridge. Because writes and
 * reloads finish later than the click that starts them, most results are polled for or waited on.
 */
import { expect, test } from 'vitest';
import { conversation, model, settings } from '#bridge';
import { hold } from '#tests/view';
import { useSettingsView } from '../fixtures/settings-view';

const { view, open, show, panel, button, field, stored, toasts, focusedName, answer, expectNamedControls } =
  useSettingsView();

const OVERRIDE = 'System prompt override (blank = use Oskavel default)';
const press = (key: string) => view.page.keyboard.press(key);
/**
 * Finds a row by its title, which is the model's id, or the reason from the verification report
 * when there is one.
 */
const modelRow = (name: string) =>
  panel().getByRole('list', { name: 'Models', exact: true }).getByTitle(name, { exact: true });
/**
 * Asks the bridge and not the page, so it shows what was really stored.
 */
const listed = async (id: string) => (await view.call(model.list)).find((entry) => entry.id === id);
const importUnderScripted = (ids: string[]) =>
  view.call(model.importLive, view.provider.settings.customProviders[0]!.id, ids);

/** Answers the request that the provider saw. */
async function testModel() {
  // The count before the click is also the index of the request that the click will cause, so the
  // last line returns exactly that one.
  const before = view.provider.chats.length;
  view.provider.script('PONG');
  await button('Test model').click();
  await expect.poll(() => view.provider.chats.length).toBe(before + 1);
  await panel()
    .getByText(/^Responded in \d+ ms$/)
    .waitFor();
  return view.provider.chats[before];
}

// Follows one model from an override, through a changed temperature, back to the defaults.
test('only the values that differ from the defaults are stored and sent', async () => {
  await open('models');
  await field(OVERRIDE).pressSequentially('Answer in German.');
  // There is no wait for the typing pause: clicking the test button takes the focus from the
  // field, which stores the text at once.
  const withOverride = await testModel();
  expect(withOverride?.messages[0]?.content).toContain('Answer in German.');
  expect(withOverride).not.toHaveProperty('temperature');
  expect(withOverride).not.toHaveProperty('top_p');

  const temperature = panel().getByRole('slider', { name: 'Temperature' });
  await temperature.fill('0.5');
  const withTemperature = await testModel();
  expect(withTemperature).toHaveProperty('temperature', 0.5);
  expect(withTemperature).not.toHaveProperty('top_p');

  // A refused turn has to appear as the outcome, and its conversation has to vanish like that of a
  // successful one.
  view.provider.script({ status: 500, message: 'Out of order' });
  await button('Test model').click();
  await panel()
    .getByText(/^Error: .*Out of order/)
    .waitFor();
  // Checked in the storage and in the sidebar's store, since the two are updated separately.
  expect(await view.call(conversation.list)).toEqual([]);
  expect(await view.inPage(({ useChatStore }) => useChatStore.getState().conversations)).toEqual([]);

  // 1 is the default temperature, so this removes the field instead of storing it. Once the
  // override is blank as well, the model's whole entry goes and `{}` remains.
  await temperature.fill('1');
  await field(OVERRIDE).clear();
  await press('Escape');
  await expect.poll(() => stored('modelConfig')).toEqual({});
});

test('the default model is that of new tasks, and follows the composer', async () => {
  await importUnderScripted(['model-b', 'model-c']);
  await open();
  const newTaskModel = () =>
    view.inPage(async ({ useChatStore }) => {
      // Creates a task without naming a model, so the one it gets shows the current default.
      await useChatStore.getState().createConversation();
      return useChatStore.getState().conversations[0]?.model;
    });
  expect(await newTaskModel()).toBe(view.provider.model);

  await show('models');
  // The arrow key must move both selection and focus from the scripted model to `model-b`, since
  // the next step acts on the selected one.
  await modelRow(view.provider.model).press('ArrowDown');
  await button('Set as default').press('Enter');
  await expect.poll(toasts).toContain('model-b set as default');
  await press('Escape');
  expect(await newTaskModel()).toBe('model-b');

  // Picking a model in the composer changes the default as well, which the badge in the settings
  // then has to show.
  await view.page.getByRole('button', { name: 'Model: model-b' }).click();
  await view.page.getByText('model-c', { exact: true }).first().click();
  await view.page.getByRole('button', { name: 'Model: model-c' }).waitFor();
  await show('models');
  await modelRow('model-c').getByText('default').waitFor();
  await modelRow('model-b').click();
  await button('Set as default').click();
  await modelRow('model-b').getByText('default').waitFor();
});

test('a preset keeps the built-in window, and an imported model can be given tools', async () => {
  // Read before the preset is added, because the custom model then takes the place of the built-in
  // one under the same id.
  const builtIn = await listed('deepseek-v4-pro');
  await view.call(model.importLive, 'ollama', ['qwen3-max']);
  await open('models');
  await button('DeepSeek V4 Pro, quick preset').click();
  await button('Add model').click();
  await expect
    .poll(() => listed('deepseek-v4-pro'))
    .toMatchObject({ custom: true, contextWindow: builtIn?.contextWindow });
  // The emptied field shows that the form has been reset, so the entries below do not mix with the
  // old draft.
  await expect.poll(() => field('Model id').inputValue()).toBe('');

  await panel().getByRole('combobox', { name: 'Provider', exact: true }).selectOption('ollama');
  // The id under which the import above was stored, so adding it replaces that entry with one that
  // has tools.
  await field('Model id').fill('ollama:qwen3-max');
  await field('Display name').fill('Local Qwen');
  await field('Context window').selectText();
  await view.page.keyboard.type('200000');
  await field('Tools').check();
  await button('Add model').click();
  await expect
    .poll(() => listed('ollama:qwen3-max'))
    .toMatchObject({ apiModelId: 'qwen3-max', contextWindow: 200_000, supportsTools: true });
});

test('live ids go to the provider that listed them, and models are removed one after another by keyboard', async () => {
  // Holds back the answer of `openrouter` until the ids of `ollama` are on the screen, so the two
  // arrive in reverse order.
  const late = hold();
  view.answer(model.listLive, async (provider) => {
    if (provider === 'ollama') return ['local-1', 'local-2', 'local-3', 'other'];
    await late.wait;
    return ['remote'];
  });
  await open('models');
  const source = panel().getByRole('combobox', { name: 'Import from' });
  await source.selectOption('openrouter');
  await button('Load live models').click();
  await source.selectOption('ollama');
  await button('Load live models').click();
  // Upper case on purpose: three of the four ids match, and `other` is left out of the import.
  await field('Filter model ids').fill('LOCAL');
  // The late `remote` must be dropped. If it replaced the list, the count of 3 of 4 below would
  // fail.
  late.release();
  await button('Import all visible').click();
  await expect.poll(toasts).toContain('Imported 3 model(s) from ollama');
  await panel().getByText('3 of 4').waitFor();
  await expectNamedControls();

  await button('Remove, local-1').focus();
  // Each pair is the model to remove and the one whose button must get the focus next. After the
  // last local model that is the scripted provider's own.
  for (const [id, next] of [
    ['local-1', 'local-2'],
    ['local-2', 'local-3'],
    ['local-3', view.provider.model],
  ]) {
    // Nothing is focused again inside the loop, so the key reaches the right button only if the
    // focus moved on after the previous removal.
    await press('Enter');
    await answer(`Remove custom model "${id}"?`);
    await expect.poll(focusedName).toBe(`Remove, ${next}`);
  }
});

test('routing needs an OpenRouter key, and a verification marks the models', async () => {
  const fallbacks = () => field('Fallback model ids (one per line)');
  await open('models');
  // No key is stored yet, so the field for the fallbacks is locked.
  expect(await fallbacks().isDisabled()).toBe(true);

  await view.call(settings.grantPlaintextConsent);
  await view.call(settings.saveProviderKey, 'openrouter', 'key');
  // The fields that the two entries of the report share. Only the id, the status and the reason
  // matter here.
  const entry = { name: '', provider: 'deepseek', apiModelId: '' };
  view.answer(model.verifyCatalog, () => ({
    generatedAt: 0,
    providers: [{ provider: 'deepseek', status: 'ok' as const, liveIds: [], liveCount: 1 }],
    models: [
      { ...entry, modelId: 'deepseek-v4-pro', status: 'verified' as const },
      { ...entry, modelId: 'deepseek-v4-flash', status: 'missing' as const, reason: 'Not served' },
    ],
  }));
  await open('models');
  // Covers spaces, an empty line and a repeated id: the four lines end up as `a` and `b`, both in
  // the settings and in the field.
  await fallbacks().fill(' a \n\nb\na');
  await button('Verify against providers').click();
  await expect.poll(() => stored('openrouterFallbacks')).toEqual(['a', 'b']);
  expect(await fallbacks().inputValue()).toBe('a\nb');
  await panel().getByText('openrouter/auto ·').waitFor();
  // The automatic entry is listed among the custom models but offers no button to remove it.
  expect(await button('Remove, openrouter/auto').count()).toBe(0);

  await expect.poll(toasts).toContain('1 verified, 1 missing from live /v1/models, 0 pending a key');
  await modelRow(view.provider.model).press('Home');
  // The row is now titled with the reason from the report instead of its id.
  await modelRow('Not served').getByText('missing').waitFor();
});
