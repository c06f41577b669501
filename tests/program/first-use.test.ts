// What the README tells a new user to do, in a real window, with mouse and keyboard alone.
// It leaves pictures of the way in dist/screenshots.

import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { PATCH, PROJECT, shell } from '#tests/failing-project';
import { REPOSITORY } from '#tests/fakes/desktop';
import { createRepository } from '#tests/git';
import { hold, startScriptedProvider } from '#tests/provider';
import { install } from '#tests/user';

const KEY = 'sk-first-use';
const PROMPT = 'Fix the failing test of @sum.js';
/**
 * Starts after the word `sum`, which the reply sets in backticks and the page may therefore render
 * as an element of its own.
 */
const ANSWER = 'subtracted where it should add. The test passes now.';

test.runIf(process.platform === 'linux').each(['dark', 'light'])(
  'a new user connects a key, opens a folder and has a failing test fixed (%s)',
  async (mode) => {
    const { root } = createRepository(PROJECT);
    const provider = await startScriptedProvider({ strict: true, key: KEY });
    onTestFinished(provider.close);
    // Holds the first reply halfway, so the running state stands still for its checks and its
    // picture until `release`.
    const thinking = hold();
    // Each argument is one reply of the model. The first three end in a tool call that waits for
    // the user's approval; the last ends the turn.
    provider.script(
      ['I will read the file and its test first.', thinking, shell('cat src/sum.js test/sum.test.js')],
      ['The operator is wrong.', { call: 'apply_patch', args: { patch: PATCH } }],
      shell('npm test'),
      `\`sum\` ${ANSWER}`,
    );
    const { start } = await install({ providerBaseUrlOverrides: { openai: provider.baseURL } });

    let user = await start();
    // Reads `user` at each call, so it follows the variable when the program is started again.
    const picture = (name: string) =>
      user.page.screenshot({
        path: join(REPOSITORY, 'dist', 'screenshots', `first-use-${name}-${mode}.png`),
        animations: 'disabled',
      });
    // Opening the settings leaves the key page. The reload brings it back, so both modes go on
    // from the same place.
    if (mode === 'light') {
      await user.click('Set up a local model');
      await user.page.getByRole('dialog', { name: 'Settings' }).waitFor();
      await user.page.keyboard.press('Escape');
      await user.choose('View', 'Switch to light mode');
      await user.choose('Window', 'Reload');
    }

    await user.sees('Get a DeepSeek key');
    await picture('key');
    await user.page.keyboard.press('Shift+Tab');
    await user.types('OpenAI');
    await user.page.getByLabel('API key').click();
    await user.types(KEY);
    await user.click('Connect');
    await user.page.getByRole('dialog').waitFor({ state: 'detached' });
    await picture('welcome');

    await user.choose('File', 'Open folder…');
    await user.hears(/^Choose “/);
    // Selecting everything first makes the typed path replace the old one instead of extending it.
    await user.page.keyboard.press('Control+a');
    await user.types(`${root}\n`);
    // The button names the folder that would be chosen. Waiting for the new name keeps
    // Control+Enter from answering with the previous folder.
    await user.hears(new RegExp(`^Choose “${basename(root)}”`));
    await user.page.keyboard.press('Control+Enter');
    await user.sees(`Working folder set: ${basename(root)}`);

    await user.field.click();
    await user.types('Fix the failing test of @sum');
    await user.page.getByRole('option', { name: 'sum.js src' }).waitFor();
    await picture('mention');
    // The first line break accepts the suggestion, the second sends the message. Between them the
    // Send button must become usable.
    await user.types('\n');
    await user.page.getByRole('button', { name: 'Send', exact: true, disabled: false }).waitFor();
    await user.types('\n');
    await user.sees('I will read the file');
    await user.page.getByRole('button', { name: 'Attachment sum.js', expanded: false }).waitFor();
    await picture('running');
    thinking.release();

    // Reading the request before each click ties the approval to the right call, since the buttons
    // of successive requests look alike.
    await user.reads('cat src/sum.js');
    await user.click('Allow');
    await user.reads('*** Begin Patch');
    expect(await user.page.getByRole('dialog').locator('pre').textContent()).toBe(PATCH);
    await picture('approval');
    await user.click('Allow');
    await user.reads('npm test');
    await picture('inline-approval');
    await user.click(/Approve/);

    // Runs after the turn and again after the restart, so it relies on nothing but what a stored
    // conversation can show. The field must be empty both times.
    async function checkTheResult(): Promise<void> {
      await user.sees(ANSWER);
      await user.page.getByRole('main').getByRole('heading', { name: PROMPT }).waitFor();
      await user.sees('1 changed file');
      await user.page.getByRole('button', { name: 'Send', exact: true }).waitFor();
      expect(await user.field.inputValue()).toBe('');
    }
    async function checkTheTests(): Promise<void> {
      await user.click(/^Tool activity/);
      await user.click(/command="npm test"/);
      await user.page
        .getByRole('dialog')
        .getByText(/Exit: 0.*pass 1/s)
        .scrollIntoViewIfNeeded();
    }
    await checkTheResult();
    await picture('finished');
    await checkTheTests();
    await picture('activity');
    expect(readFileSync(join(root, 'src/sum.js'), 'utf8')).toContain('a + b');
    expect(JSON.stringify(provider.chats[0]?.messages)).toContain('[Attachment sum.js]');

    await user.page.keyboard.press('Escape');
    await user.field.click();
    // This draft is never sent. It has to come back with the conversation after the program has
    // quit and started again.
    await user.types('And now');
    await user.quits();
    user = await start();
    await user.page.getByText(PROMPT).first().click();
    await expect.poll(() => user.field.inputValue()).toBe('And now');
    // `checkTheResult` expects an empty field, so the restored draft has to go first.
    await user.field.clear();
    await checkTheResult();
    await checkTheTests();
  },
  240_000,
);
