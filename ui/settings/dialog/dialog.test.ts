/*
 * Drives the settings dialog through a shared view fixture and checks keyboard travel, the narrow
 * layout, number fields, stored choices, control names, failed loads and writes to one list.
 * Controls are found by their accessible names, so a changed label can fail a test. Stored values
 * are polled, because a write ends some time after the input that caused it. Within a test, later
 * steps often build on the page, focus or values that earlier ones left.
 */
import { expect, test } from 'vitest';
import { automations, hooks, rag, settings, skills } from '#bridge';
import { useSettingsView } from '../fixtures/settings-view';

const { view, open, show, dialog, panel, button, field, stored, toasts, focusedName, expectNamedControls } =
  useSettingsView();

const press = (key: string) => view.page.keyboard.press(key);
const heading = (name: string) => panel().getByRole('heading', { level: 2, name }).waitFor();

/** Key by key, as a field that corrected each one would spoil it. */
async function typeInto(label: string, text: string): Promise<void> {
  // The old text is deleted as a step of its own, so an empty `text` leaves the field empty, as
  // one of the timeout cases needs.
  await field(label).selectText();
  await press('Delete');
  await view.page.keyboard.type(text);
}

test('every page is reached by keyboard, and the focus returns', async () => {
  await open();
  await view.page.getByRole('button', { name: 'Automations' }).focus();
  await press('Control+,');
  await heading('General');
  expect(await focusedName()).toBe('General');

  const search = dialog().getByRole('combobox', { name: 'Search settings' });
  await search.pressSequentially('budget');
  // The search finds two pages. The first ArrowDown moves the highlight from 0 to 1 and the second
  // leaves it there, as it stops at the end and does not wrap.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await press(key);
  await heading('Seed budget');
  await button('Back to search results').click();
  expect(await dialog().getByRole('option').count()).toBe(2);
  // Going back restores the highlight as well as the query, so the second result is selected
  // again.
  expect(await dialog().getByRole('option', { selected: true }).textContent()).toContain('Context Budgets');

  // This Escape only clears the query, which brings the tabs back for the next step.
  await press('Escape');
  await dialog().getByRole('tab', { name: 'Context Budgets' }).press('ArrowUp');
  await heading('Streaming & Timeouts');
  // End opens the last page of the group, and ArrowDown wraps from there to its first.
  await press('End');
  await press('ArrowDown');
  await heading('Agentic coding mode');
  expect(await focusedName()).toBe('Coding Behavior');
  // Between groups an arrow moves the focus alone and opens no page.
  await button('Advanced').press('ArrowDown');
  expect(await focusedName()).toBe('General');

  // The query is empty now, so this Escape closes the dialog, and the focus returns to the button
  // that had it before the dialog opened.
  await press('Escape');
  await dialog().waitFor({ state: 'detached' });
  expect(await focusedName()).toBe('Automations');
});

test('a narrow window has a select in place of the tabs', async () => {
  await open('loops');
  await view.resize({ width: 600, height: 600 });
  const select = dialog().getByRole('combobox', { name: 'Settings section' });
  expect(await select.inputValue()).toBe('loops');
  await select.selectOption('tools');
  await heading('Tools');
  // Subscribed before the click, so the opening is caught whenever it happens. The attribute stays
  // as a mark that can be waited for.
  await view.inPage(({ useUiStore }) => {
    useUiStore.subscribe(({ customizeOpen }) => customizeOpen && document.body.setAttribute('data-customized', ''));
  });
  await button('Manage plugins').click();
  await dialog().waitFor({ state: 'detached' });
  await view.page.locator('body[data-customized]').waitFor({ state: 'attached' });
});

test('a number is corrected by its rule only when the field is left', async () => {
  await open();
  // `typed` and `shown` are in the unit of the field, `value` in the unit of the store: 0.4 in the
  // MCP timeout is raised to 5 and stored as 5000. The order matters for the spill threshold,
  // where -1 is expected to leave the 13 that the case before it stored.
  for (const [page, label, key, typed, value, shown] of [
    ['seedBudget', 'Inline seed limit', 'safeSeedLength', '20000', 20_000, '20000'],
    ['seedBudget', 'Inline seed limit', 'safeSeedLength', '500', 1000, '1000'],
    ['timeouts', 'Per-call MCP timeout', 'mcpCallTimeoutMs', '0.4', 5000, '5'],
    ['timeouts', 'Per-call MCP timeout', 'mcpCallTimeoutMs', '', 0, '0'],
    ['tools', 'Spill threshold', 'toolResultSpillBytes', '12.5', 13, '13'],
    ['tools', 'Spill threshold', 'toolResultSpillBytes', '-1', 13, '13'],
    ['loops', 'Max wall-clock', 'loopMaxWallclockMs', '0', 60_000, '1'],
    ['orchestration', 'Token budget per run', 'orchMaxTokensPerRun', '1e3', 1000, '1000'],
  ] as const) {
    await show(page);
    await typeInto(label, typed);
    // Tab takes the focus away, which is what commits the draft.
    await press('Tab');
    await expect.poll(() => stored(key)).toBe(value);
    expect(await field(label).inputValue()).toBe(shown);
  }
  await button('reset · 400000, Token budget per run').click();
  await expect.poll(() => stored('orchMaxTokensPerRun')).toBe(400_000);
});

test('a number survives the wheel, Escape and a change of page, but not a refusal', async () => {
  await open('loops');
  // The click gives the field the focus, since browsers may step a focused number input when the
  // wheel turns.
  await field('Max iterations').click();
  await view.page.mouse.wheel(0, 100);
  // Waiting for the scroll proves that the wheel event was handled before the field is read.
  await expect.poll(() => panel().evaluate((area) => area.scrollTop)).toBeGreaterThan(0);
  expect(await field('Max iterations').inputValue()).toBe('25');

  // The write of 9 fails, so the field must return to the stored 25.
  view.refuseNext(settings.set, 'The disk is full');
  await typeInto('Max iterations', '9');
  await press('Enter');
  await expect.poll(() => field('Max iterations').inputValue()).toBe('25');

  // Neither Enter nor Tab follows. The change of page itself must take the focus from the field,
  // or the 8 would be lost with it.
  await typeInto('Max iterations', '8');
  await show('general');
  await expect.poll(() => stored('loopMaxIterations')).toBe(8);

  await show('loops');
  await typeInto('Max iterations', '7');
  // Closing the dialog has to commit the draft in the same way as a change of page.
  await press('Escape');
  await expect.poll(() => stored('loopMaxIterations')).toBe(7);
});

test('the simple pages name their controls and store each choice', async () => {
  // Stored before the dialog opens and read at the end, on the orchestration page where the loop
  // stops. The field must still show this id.
  await view.call(settings.set, { orchAdvisorModel: 'gone-model' });
  view.answer(skills.list, () => []);
  await open();
  for (const [page, role, name, key, value] of [
    ['general', 'radio', 'Queue', 'followUpBehavior', 'queue'],
    ['appearance', 'button', 'Oskavel Mint', 'themePreset', 'oskavel-mint'],
    ['tools', 'switch', 'Spill long tool results', 'toolResultSpill', false],
    ['reasoning', 'checkbox', 'Include past reasoning', 'includePastReasoningInContext', false],
    ['loops', 'switch', 'Enable loops', 'loopsEnabled', true],
    ['worldModel', 'button', /^Repair/, 'workspaceWorldModel', 'repair'],
    ['orchestration', 'switch', 'Enable orchestration', 'orchestrationEnabled', true],
  ] as const) {
    await show(page);
    await expectNamedControls();
    await panel().getByRole(role, { name }).click();
    await expect.poll(() => stored(key)).toBe(value);
  }
  expect(await field('Advisor model').inputValue()).toBe('gone-model');

  // Empties the log of requests, so the count below covers the coding page alone. Turning the mode
  // on must not ask for the skills a second time.
  view.requests.length = 0;
  await show('agenticCoding');
  await field('Enable agentic coding mode').click();
  await expect.poll(() => stored('agenticCodingMode')).toBe(true);
  expect(view.sent(skills.list)).toHaveLength(1);
});

test('on every page each control has a name, and no two buttons share one', async () => {
  await open();
  const pages = await view.inPage(({ SETTINGS_LEAVES }) => SETTINGS_LEAVES.map(({ id }) => id));
  // A page that is added or removed changes this number. It also guards against a loop over an
  // empty list, which would pass without checking anything.
  expect(pages).toHaveLength(25);
  for (const page of pages) {
    await show(page);
    await expect
      .poll(
        () =>
          panel()
            .getByText(/^loading/i)
            .count(),
        { message: page },
      )
      .toBe(0);
    // No text that begins with "loading" is left by now, so controls that appear after a load are
    // checked too.
    await expectNamedControls();
  }
});

test('a list that could not be loaded says so, and can be asked for again', async () => {
  function locked(): never {
    throw new Error('Locked');
  }
  for (const [page, lock] of [
    ['hooks', () => view.answer(hooks.list, locked)],
    ['automations', () => view.answer(automations.list, locked)],
    ['library', () => view.answer(rag.collection.list, locked)],
  ] as const) {
    // The lock must be in place before the page opens, because opening it starts the load. Calling
    // it answers the function that lifts it again.
    const unlock = lock();
    await open(page);
    await panel()
      .getByText(/^Could not load the/)
      .waitFor();
    unlock();
    await button('Retry').click();
    await panel()
      .getByText(/^No \w+ .*yet\./)
      .waitFor();
  }
});

test('changes of one list in the same tick are all stored, and none after a failed read', async () => {
  await open();
  // Refuses one read only, the one that the first of the three changes makes.
  view.refuseNext(settings.get, 'EIO');
  // All three start before any has finished. If each read the list on its own, "a" and "b" could
  // start from the same list and one would overwrite the other.
  const written = await view.inPage(({ changeSettingsKey }) =>
    Promise.all(
      ['unread', 'a', 'b'].map((item) => changeSettingsKey('list', (list) => [list ?? [], item].flat(), 'Failed')),
    ),
  );
  // The change whose read failed reports false and writes nothing, and the two after it still go
  // through.
  expect(written).toEqual([false, true, true]);
  expect(await stored('list')).toEqual(['a', 'b']);
  expect(await toasts()).toContain('Could not read settings');
});
