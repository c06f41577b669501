/*
 * Checks the toolbar menus by mouse and keyboard: where the focus goes, what a choice changes, and
 * which requests reach the back end. The first test keeps a turn running throughout, so that a
 * stray Escape would show up as an interrupt. The second follows plan mode from the interface's
 * flag to a task's own state.
 */
import { expect, test } from 'vitest';
import { plan, settings, turn } from '#bridge';
import { useComposerView } from '../input/fixtures/composer-view';

const { view, open, newTask, button, shown, type, press, holds } = useComposerView();
const toggle = (name: string) => view.page.getByRole('menuitemcheckbox', { name });
const showsMode = (mode: string) => button(`Working mode: ${mode}`).waitFor();

test('Escape closes each menu, gives the focus back and leaves the turn running', async () => {
  await open(await newTask());
  view.provider.script(['Working', { stall: true }]);
  await type('go');
  await press('Enter');
  await view.page.getByText('Working', { exact: true }).first().waitFor();

  // "Add" must stay last, because the key presses after the loop start from its focused button.
  for (const name of ['Default permissions', 'Working mode: Chat', 'Model: Scripted', 'Add']) {
    await button(name).click();
    await view.page.getByRole('menu').waitFor();
    await press('Escape');
    await button(name).and(view.page.locator(':focus[aria-expanded="false"]')).waitFor();
  }
  // ArrowUp from the first row wraps to the last one, which is the keyboard help.
  await press('Enter', 'ArrowUp', 'Enter');
  await shown('Ctrl/Cmd+K / Ctrl/Cmd+Shift+P');
  await press('Escape');
  await button('Add').and(view.page.locator(':focus')).waitFor();
  expect(view.sent(turn.interrupt)).toEqual([]);

  // One step down from the first row is the slash command entry, which puts "/" in the prompt.
  await press('Enter', 'ArrowDown', 'Enter');
  await holds('/');
  await button('Default permissions').click();
  await press('ArrowDown', 'Enter');
  await button('Auto Review').waitFor();
});

test('plan mode is a flag before there is a task, and then the task’s own', async () => {
  const task = await newTask();
  await open();
  await button(/^Working mode/).click();
  await toggle('Coding').click();
  await showsMode('Coding');
  await expect.poll(() => view.sent(settings.set)).toEqual([[{ agenticCodingMode: true }]]);
  await toggle('Plan before editing').click();
  await showsMode('Plan');
  // Without an open task, plan mode is only a flag, so the back end hears nothing.
  expect(view.sent(plan.enterMode)).toEqual([]);

  await open(task);
  await button(/^Working mode/).click();
  const held = view.holdNext(plan.enterMode);
  // The second click lands while the first request is held, and must not send another.
  await toggle('Plan before editing').dblclick();
  await held.arrived;
  held.refuse('No');
  await shown('Could not change plan mode.');
  expect(view.sent(plan.enterMode)).toEqual([[task]]);
  // Works only if the row kept the focus during the change and after the refusal.
  await press('Enter');
  await showsMode('Plan');
});
