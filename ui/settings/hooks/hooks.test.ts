/*
 * Exercises lifecycle hooks from both ends: the settings page is clicked like a user would, and
 * outcomes are read through bridge calls or from what a scripted chat provider receives. The first
 * test follows a template from creation to a refused tool call in a chat, the second takes one
 * hook through create, edit and delete, and the third runs the starter bodies on their samples.
 * Stored hooks are state that the tests share, so they are cleared before each test.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { files, hooks, settings } from '#bridge';
import { useSettingsView } from '../fixtures/settings-view';
import { EVENT_OPTIONS, SAMPLE_PAYLOADS, STARTER_TEMPLATE } from './events';

const { view, open, panel, button, field, toasts, answer, expectNamedControls } = useSettingsView();

const shows = (text: string) => panel().getByText(text, { exact: true }).waitFor();
/**
 * Waits for the toast because it comes last: by then the hook is stored and open in the editor, so
 * a caller may press "Run sample" at once.
 */
const applyTemplate = async (label: string) => {
  await panel().getByRole('button', { name: label }).click();
  await expect.poll(toasts).toContain(`created ${label}`);
};

beforeEach(async () => {
  // toMatchObject also compares the length of an array, so one leftover hook would fail the lists
  // expected below.
  for (const { id } of await view.call(hooks.list)) await view.call(hooks.delete, id);
});

test('the template that blocks its sample also blocks an approved command', async () => {
  // "release-1" satisfies the template's /prod|release/i check on cwd, which the chat part of this
  // test depends on.
  const workspace = join(view.workspace, 'release-1');
  mkdirSync(workspace);
  await view.call(files.setWorkdir, workspace);
  await view.call(settings.set, { toolSurface: 'full' });
  await open('hooks');
  await applyTemplate('Block shell in prod');
  await button('Run sample').click();
  await shows('BLOCKED');
  await expectNamedControls();
  await field('Sample').selectOption('Read file');
  await button('Run sample').click();
  // The template logs this line for whatever it lets through, not just for shell calls, so a file
  // read shows it too.
  await shows('> shell command allowed');

  await view.page.keyboard.press('Escape');
  // Two replies are scripted: the tool call, whose command matches git\s+reset in the template,
  // and then plain text. The hook's message is therefore the last entry of the second request,
  // chats[1].
  view.provider.script({ call: 'shell_command', args: { command: 'git reset --hard' } }, 'It was blocked');
  await view.page.locator('[data-chat-input]').fill('Go');
  await view.page.keyboard.press('Enter');
  // The dialog takes no click until the hands have rested for half a second.
  await view.page.waitForTimeout(550);
  // The user allows the command here, so the refusal found below must come from the hook.
  await view.page.getByRole('button', { name: 'Allow', exact: true }).click();
  await expect
    .poll(() => view.provider.chats[1]?.messages.at(-1)?.content)
    .toBe(`Blocked by hook: Blocked risky shell command in ${workspace}`);
});

test('a hook is created as typed, also switched off, and is then edited in place', async () => {
  await open('hooks');
  await shows('No hooks for this event yet.');
  await field('Label').fill(' guard ');
  await field('enabled').uncheck();
  // Typing over the selection passes through 3, 30 and 300; a field that corrected such values on
  // the way would not end at 3000.
  await field('Timeout (ms)').selectText();
  await view.page.keyboard.type('3000');
  await button('Create').click();
  await button('Save').waitFor();
  expect(await view.call(hooks.list)).toMatchObject([{ label: 'guard', timeoutMs: 3000, enabled: false }]);

  // This is the checkbox in the list. The editor's own checkbox has to follow it, or the Save
  // below would write enabled: false back.
  await field('enabled, guard').click();
  await expect.poll(() => field('enabled').isChecked()).toBe(true);
  // Above the limit: 99999 is expected to be stored as 60000.
  await field('Timeout (ms)').fill('99999');
  await button('Save').click();
  await expect.poll(() => view.call(hooks.list)).toMatchObject([{ timeoutMs: 60_000, enabled: true }]);

  await button('Delete').click();
  await answer('Delete hook "guard"?');
  await shows('No hooks for this event yet.');
});

test('every ready-made body runs in the sandbox', async () => {
  const blocked = [];
  for (const event of EVENT_OPTIONS) {
    for (const { id, context } of SAMPLE_PAYLOADS[event]) {
      // Each starter body meets the samples of its own event. A throw from any pair but the risky
      // shell one adds an entry and fails the exact comparison.
      const { thrown } = await view.call(hooks.test, { code: STARTER_TEMPLATE[event], event, context });
      if (thrown) blocked.push([id, thrown]);
    }
  }
  expect(blocked).toEqual([['risky-shell', 'rm -rf blocked by hook']]);

  await open('hooks');
  await applyTemplate('Log tools to memory');
  await button('Run sample').click();
  await shows('> [tool] shell_command {"command":"npm test"} => 42 tests passed');
  await applyTemplate('Auto-format on write');
  await field('Sample').selectOption('File write');
  await button('Run sample').click();
  await panel().getByText('> format-check recommended after file write {"toolName":"apply_patch"').waitFor();
});
