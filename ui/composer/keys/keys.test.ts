/*
 * Drives the key dialog and the model menu through a real page, with a scripted provider standing
 * in for OpenAI. Both tests begin without an OpenAI key and end with a usable model, one from the
 * welcome dialog and one from a pick in the menu. The steps depend on where the focus is, so
 * inserting or reordering a key press changes what the later ones hit.
 */
import { expect, test } from 'vitest';
import { DEFAULT_APP_SETTINGS, model, settings } from '#bridge';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, open, button, shown, type, press } = useComposerView();
const dialog = (name: string) => view.page.getByRole('dialog', { name });
const rows = () => view.page.getByRole('menuitemradio');
/**
 * Keeps the order of the back end's list. The first test relies on it, since the dialog falls back
 * to the provider's first model when none was picked.
 */
const modelsOf = async (id: string) => (await view.call(model.list)).filter(({ provider }) => provider === id);

/** No provider has a key, the model is the one of a new installation, and OpenAI is the scripted provider. */
async function startWithoutKeys(): Promise<void> {
  // Only the OpenAI key is removed here. The default model is reset as well, so that an earlier
  // test's choice cannot count as usable.
  await view.call(settings.deleteProviderKey, 'openai');
  const overrides = { providerBaseUrlOverrides: { openai: view.provider.baseURL } };
  await view.call(settings.set, { ...overrides, defaultModel: DEFAULT_APP_SETTINGS.defaultModel });
  view.provider.options.key = 'sk-right';
}

test('the first key, of any provider, leads to the first answer by keyboard alone', async () => {
  await startWithoutKeys();
  // Forces the plaintext path, so that the warning and the consent question both appear.
  view.answer(settings.isEncryptionAvailable, () => false);
  await view.open();
  const welcome = dialog('Welcome to the Oskavel Harness');
  const provider = welcome.getByLabel('Provider');
  await shown('Plaintext storage');
  // The welcome dialog is a required one, so Escape must leave it open and there is no close
  // button.
  await press('Escape');
  expect(await button('Close').count()).toBe(0);
  expect(await provider.inputValue()).toBe('deepseek');

  // The key field has the focus at first; one step back reaches the provider list, where typing
  // the name selects it.
  await press('Shift+Tab');
  await type('OpenAI');
  await press('Tab');
  await type('sk-wrong');
  await press('Enter');
  await dialog('Continue?').waitFor();
  await press('Escape');
  await button('Connect').waitFor();
  // Turning down the consent question must end the attempt before anything is saved.
  expect(view.sent(settings.saveProviderKey)).toEqual([]);

  await press('Enter');
  await dialog('Continue?').waitFor();
  await press('Tab', 'Enter');
  // The wrong key is saved first and then refused by the provider, so the 401 comes from the test
  // of the stored key.
  await welcome.getByRole('alert').getByText('401').waitFor();

  await press('ControlOrMeta+a');
  await type('  sk-right ');
  await press('Enter');
  await welcome.waitFor({ state: 'detached' });
  // The spaces around the typed key are gone. No second question appears, because the consent was
  // already granted.
  expect(view.sent(settings.saveProviderKey).at(-1)).toEqual(['openai', 'sk-right']);

  await type('hi');
  await press('Enter');
  await shown('Done.');
  expect(await view.call(model.getActive)).toBe((await modelsOf('openai'))[0]?.id);
  expect(await view.page.getByRole('dialog').count()).toBe(0);
});

test('a model without a key asks for one, and is the model once it is given', async () => {
  await startWithoutKeys();
  await view.call(settings.grantPlaintextConsent);
  await view.call(settings.saveProviderKey, 'anthropic', 'another');
  // The second model is taken on purpose: the first would also be chosen by the fallback, and the
  // test could not tell the two apart.
  const picked = (await modelsOf('openai'))[1]!;
  await open();
  await press('ControlOrMeta+Shift+M');
  await expect.poll(() => rows().first().innerText()).toMatch(/Key stored|No key needed/);
  await type(' OPENAI ');
  await button(`All models · ${await rows().count()}`).click();
  await shown('No matching models.');
  await button('Ready to use only · 0').click();

  // One refused answer is enough to fail the whole setup, since both of its requests are awaited
  // together. The retry then gets a normal answer.
  view.refuseNext(settings.isEncryptionAvailable, 'No answer');
  await view.page.locator(`[data-model-id="${picked.id}"]`).click();
  await shown('Key storage has not been checked.');
  await button('Retry loading providers').click();
  await dialog('Add an OpenAI API key').getByLabel('API key').fill('sk-right');
  await button('Connect').click();
  await shown('Key saved — model unlocked');
  await button(`Model: ${picked.name}`).click();
  await type('scripted');
  await press('ArrowDown', 'ArrowDown', 'Enter');
  await button('Model: Scripted').and(view.page.locator(':focus')).waitFor();
});
