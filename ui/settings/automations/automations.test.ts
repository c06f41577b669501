/*
 * Drives the automations page in a real browser page against a back end, with a scripted model
 * provider. `view.call` reaches the back end directly to prepare or check data, while the other
 * helpers act on the page as a user would. The tests share one back end, so the hook before each
 * one puts the loops setting and the list back to a known state.
 */
import { beforeEach, expect, test } from 'vitest';
import { type AutomationInput, automations, settings } from '#bridge';
import { useSettingsView } from '../fixtures/settings-view';

const { view, open, panel, button, field, toasts, focusedName, answer, expectNamedControls } = useSettingsView();

const shows = (text: string) => panel().getByText(text).waitFor();
/**
 * Relies on the list being newest first, and on at least one automation being there.
 */
const newest = async () => (await view.call(automations.list))[0]!;
const create = (label: string, trigger: AutomationInput['trigger']) =>
  view.call(automations.create, { label, prompt: 'Look', model: view.provider.model, trigger });

/**
 * The form closes only after a successful save, so the vanished Cancel button shows that the back
 * end has answered.
 */
async function save(name: 'Create' | 'Save'): Promise<void> {
  await button(name).click();
  await button('Cancel').waitFor({ state: 'detached' });
}

beforeEach(async () => {
  // Loops go off first, so that no leftover automation starts on schedule while the list is being
  // emptied.
  await view.call(settings.set, { loopsEnabled: false });
  for (const { id } of await view.call(automations.list)) await view.call(automations.delete, id);
});

test('a reminder fires once loops are enabled, and renaming it leaves it finished', async () => {
  await open('automations');
  // For the page, the reminder lies an hour ahead. For the back end it is long due.
  await view.page.clock.setFixedTime('2020-06-15T12:00:00Z');
  await button('+ New').click();
  // No field is picked here: the text lands in Label only because the form focuses it on opening.
  await view.page.keyboard.type('Tea');
  await field('Trigger').selectOption('one_shot');
  await field('Model').fill(view.provider.model);
  await field('Prompt').fill('Remind me');
  await expectNamedControls();
  await save('Create');
  // Moves the page's clock to the exact due moment, which already counts as due. At 12:00 the new
  // form proposed 13:00, the time checked further down.
  await view.page.clock.setFixedTime((await newest()).nextRunAt!);
  await shows('Reminder · Next run due now');

  // The reply is scripted before loops are enabled, because the overdue reminder can run as soon
  // as they are.
  view.provider.script('Tea is ready');
  await shows('Scheduled runs are off.');
  await button('Enable loops').click();
  await shows('Reminder · Completed Reminder completed');
  const finished = await newest();
  expect(finished).toMatchObject({ lastResult: 'Tea is ready', trigger: { at: Date.parse('2020-06-15T13:00:00Z') } });

  await button('Edit, Tea').click();
  await field('Label').fill('Green tea');
  await save('Save');
  // Comparing the whole record shows that the rename sent no trigger; one would have started the
  // finished reminder afresh.
  expect(await newest()).toEqual({ ...finished, label: 'Green tea' });
  expect(await focusedName()).toBe('Edit, Green tea');
  await expectNamedControls();
});

test('an edit keeps what the form does not show, and sends no trigger that could not fire', async () => {
  // The form has no fields for these, so they survive only if the patch copies them from the
  // stored trigger.
  const kept = { startAt: 1000, maxAttempts: 7, retryDelaySeconds: 5 };
  const made = await create('Poll', { kind: 'schedule', everySeconds: 90, ...kept });
  await open('automations');
  await button('Edit, Poll').click();
  await field('Model').clear();
  await save('Save');
  expect(await newest()).toEqual({ ...made, model: null });

  await button('Edit, Poll').click();
  await field('Trigger').selectOption('monitor');
  // One below the minimum of 30, so nothing is sent and the focus moves to the number field.
  await field('Every seconds').fill('29');
  await button('Save').click();
  await panel().locator('input[type=number]:focus').waitFor();
  await field('Trigger').selectOption('schedule');
  await shows('cron expression is required');
  await field('Cron presets').selectOption('Every hour');
  // Saving must wait for this text: until the expression has been judged valid, a changed cron
  // trigger is not sent.
  await shows(' · next fire ');
  await save('Save');
  // One update cleared the model and one set the cron; the try with 29 seconds never left the
  // page.
  expect(view.sent(automations.update)).toHaveLength(2);
  expect((await newest()).trigger).toEqual({ kind: 'schedule', cron: '0 * * * *', ...kept });
});

test('a failed run says so, and rows are deleted one after another by keyboard', async () => {
  // Created in reverse, so that "First" is the newest and stands on top.
  for (const label of ['Second', 'First']) await create(label, { kind: 'event', eventName: 'push' });
  await open('automations');
  view.provider.script({ status: 500, message: 'Out of order' });
  await button('Run, First').click();
  await expect.poll(toasts).toEqual([expect.stringMatching(/^Run failed: .*Out of order/), 'Automation queued.']);
  await panel().getByTitle('First').click();
  await shows('Last run: ');

  await button('Del, First').press('Enter');
  await answer('Delete "First"?');
  await expect.poll(focusedName).toBe('Del, Second');
  // Pressed on whatever has the focus, so this works only if deleting the first row moved the
  // focus to the next Del button.
  await view.page.keyboard.press('Enter');
  await answer('Delete "Second"?');
  await shows('No automations yet.');
});
