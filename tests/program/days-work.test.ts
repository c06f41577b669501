// A day's work in a real window, with mouse and keyboard alone. Nothing on the way may raise an error, and wherever
// the user writes without a click first, the focus must have come to the composer by itself.

import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { conversation, persistence } from '#bridge';
import { PATCH, PROJECT, shell } from '#tests/failing-project';
import { REPOSITORY } from '#tests/fakes/desktop';
import { createRepository } from '#tests/git';
import { hold, startScriptedProvider } from '#tests/provider';
import { startSite } from '#tests/site';
import { tempFolder, writeFiles } from '#tests/temp';
import { installTinyModel } from '#tests/tiny-model';
import { install, type User } from '#tests/user';

/**
 * Started as a connector in the second test, where its get-sum tool is called.
 */
const EVERYTHING = join(REPOSITORY, 'node_modules/@modelcontextprotocol/server-everything/dist/index.js');
/**
 * Takes the place of the end marker in PATCH and brings its own, so that one patch changes two
 * files. The README part is there to be discarded before the commit.
 */
const STRAY_CHANGE = '*** Update File: README.md\n@@\n-# Sum\n+# Sum, mended\n*** End Patch';
const SECRET = 'The keeper of the lighthouse hid the key under a turnip.';
/** Only a file of more than 5 MB is indexed. Characters of three bytes get there with the fewest chunks. */
const BALLAST = '€'.repeat(1_750_000);

describe.runIf(process.platform === 'linux')('a new user', { timeout: 400_000 }, () => {
  test('adds a model, has a failing test fixed, and pushes the fix', async () => {
    const { root, git, addOrigin } = createRepository({ ...PROJECT, 'README.md': '# Sum\n' });
    addOrigin();
    git('push', '--set-upstream', 'origin', 'main');
    const provider = await startProvider();
    // Installed without provider settings, unlike in the other tests, so the endpoint and the
    // model have to be entered by hand.
    const user = await (await install()).start();
    const { page } = user;

    await user.click('Set up a local model');
    await page.getByRole('tab', { name: 'API Keys' }).click();
    await user.fills('Endpoint id', 'gpu-box');
    await user.fills('Base URL (OpenAI-compatible, ends in /v1)', `${provider.baseURL}\n`);
    // The placeholder shows again only when the field is empty, which tells that the form was
    // taken and cleared.
    await page.getByLabel('Endpoint id').and(page.locator(':placeholder-shown')).waitFor();
    await page.getByRole('tab', { name: 'Models' }).click();
    const providers = page.getByRole('tabpanel').getByRole('combobox', { name: 'Provider', exact: true });
    // Options of a closed list do not count as visible, so the wait is for their presence in the
    // page.
    await providers.getByRole('option', { name: 'gpu-box' }).waitFor({ state: 'attached' });
    await user.fills('Model id', provider.model);
    // Steps back from the model id to the provider list, where End picks the last option, the
    // endpoint just added.
    await user.presses('Shift+Tab');
    await user.presses('End');
    await user.fills('Display name', 'Scripted');
    await page.getByRole('checkbox', { name: 'Tools' }).click();
    await user.click('Add model');
    await user.sees('scripted · 64K · tools');
    await user.presses('Escape');
    await user.click(/^Model: /);
    await page.getByRole('menuitemradio', { name: /^Scripted/ }).click();
    await page.getByRole('menu').waitFor({ state: 'detached' });

    await user.click('New project');
    await user.fills('Project name', 'Sum');
    await user.fills('Local path', `${root}\n`);
    await user.click('Sum');
    await user.click('Start new session');

    // Keeps the first answer open after its opening sentence, so that both follow-ups can be
    // written while the turn is running.
    const thinking = hold();
    // The entries answer the model requests in order: test, patch, test again and a closing text,
    // then the queued message, whose answer stalls so that there is a turn to stop.
    provider.script(
      ['I will run the tests first.', thinking, shell('npm test')],
      { call: 'apply_patch', args: { patch: PATCH.replace('*** End Patch', STRAY_CHANGE) } },
      shell('npm test -- --test-reporter=tap'),
      'The test passes now.',
      ['Once upon a time', { stall: true }],
    );
    await says(user, 'Fix the failing test');
    await user.sees('I will run the tests first.');
    // The button's name shows what Enter will do at that moment, so waiting for it makes sure that
    // the text steers the turn and is not queued.
    await says(user, 'Keep the function short', 'Steer this turn');
    await page.getByRole('article', { name: 'Steering follow-up pending delivery' }).waitFor();
    await user.click('Choose Steer or Queue');
    await page.getByRole('menuitemradio', { name: /^Queue/ }).click();
    // Choosing from the menu took the focus away from the composer, so a click is needed here.
    await user.field.click();
    await says(user, 'Tell its story', 'Queue this turn');
    await page.getByRole('article', { name: 'Queued follow-up' }).waitFor();
    // Released only when both follow-ups are on screen. Earlier, the turn could move on before
    // they were pending.
    thinking.release();
    await allows(user, 'npm test');
    await allows(user, '*** Begin Patch');
    await user.reads('Inline approval');
    await user.click(/Approve/);
    await user.sees('Once upon a time');
    await user.click('Stop current turn');
    await user.sees('Once upon a time [cancelled]');
    await user.canWrite();
    // The JSON is a single line, so .* can run across messages and the expression checks their
    // order. The steering text must come after the failing run and before the result of the patch,
    // the queued one after the closing text. Two changes are counted because of the stray one.
    expect(JSON.stringify(provider.chats.at(-1)?.messages)).toMatch(
      /Exit: 1.*Keep the function short.*Applied 2 change.*Exit: 0.*passes now.*Tell its story/,
    );

    await user.click(/^Review task changes/);
    await user.click('M README.md');
    await user.sees('# Sum, mended');
    // Discards the README change, which leaves the one file that the commit must contain.
    await page.getByRole('button', { name: 'Discard changes' }).first().click();
    await user.click('Discard');
    await user.sees('Changes (1)');
    await user.click(/^Task context/);
    await user.click('Commit');
    await user.fills('Commit message', 'Add, do not subtract');
    // Looked up inside the dialog, since the button that opened it is called Commit as well.
    await page.getByRole('dialog', { name: 'Commit changes' }).getByRole('button', { name: 'Commit' }).click();
    await user.sees('No changes — clean working tree.');
    await user.click(/^Task context/);
    await user.click('Push (1 ahead)');
    // Polled because the push takes time after the click. The name list proves that the discarded
    // file was not pushed.
    await expect
      .poll(() => git('show', '--name-only', '--format=%s', 'origin/main'))
      .toBe('Add, do not subtract\n\nsrc/sum.js');
    expect(git('status', '--short')).toBe('');
    expect(user.stumbles).toEqual([]);
    await user.quits();
  });

  test('works with a connector, a skill, a document and a web page, and hands work over', async () => {
    const provider = await startProvider();
    const site = await startSite({ '/': '<title>Shop</title><h1>Welcome</h1>' });
    onTestFinished(site.close);
    const { start, userData } = await install(provider.settings);
    // Placed in the user data between installation and start, so that the program finds the model
    // when it comes up.
    installTinyModel(userData);
    const user = await start();
    const { page } = user;

    // Loops are looked at every 30 seconds, so this one starts first, and is visited last.
    provider.when('Watch the build', 'The build is green.');
    await opensSettings(user, 'Loops');
    await page.getByRole('switch', { name: 'Enable loops' }).click();
    await page.getByRole('switch', { name: 'Enable loops', checked: true }).waitFor();
    await user.presses('Escape');
    await user.field.click();
    await says(user, '/loop 5m Watch the build');
    await page.getByRole('main').getByRole('heading', { name: 'New conversation' }).waitFor();

    // Bound to the wording of the request and not to its turn, as for the loop, because such
    // requests may fall between the scripted ones.
    provider.when('Sum up the year', 'A quiet year.');
    await user.click('Automations');
    await user.click('+ New');
    await user.fills('Label', 'Yearly');
    // Due at 03:00 on the first of January, so the run seen below comes from the click and not
    // from the clock.
    await user.fills('Cron', '0 3 1 1 *');
    await user.fills('Model', provider.model);
    await user.fills('Prompt', 'Sum up the year');
    await user.click('Create');
    await user.click(/^Yearly/);
    await user.click('Run, Yearly');
    await user.sees('A quiet year.');
    await user.presses('Escape');

    await user.click('Customize');
    await user.click('+ Add');
    await page.getByRole('tab', { name: 'JSON paste' }).click();
    // The server is started with the Node binary that runs this test, so no node needs to be found
    // on the PATH.
    const everything = { command: process.execPath, args: [EVERYTHING] };
    await user.fills('Connector JSON', JSON.stringify({ mcpServers: { everything } }));
    await user.click('Add connector');
    await user.hears(/^Run this command$/);
    await user.presses('Tab');
    await user.presses('Enter');
    await page.getByRole('listitem', { name: 'everything' }).getByText('Connected', { exact: true }).waitFor();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    await page.getByRole('switch', { name: 'verify' }).click();
    await user.presses('Escape');

    // The second answer repeats the last message it was sent, the tool's result. The sum on screen
    // therefore comes from the connector and is not written in the script.
    provider.script(
      { call: 'everything__get-sum', args: { a: 2, b: 3 } },
      (chat) => `${chat.messages.at(-1)?.content}`,
    );
    await user.click('New task');
    await user.canWrite();
    await user.types('/expl');
    await page.getByRole('option', { name: /^\/explain/ }).waitFor();
    await user.presses('Tab');
    // The composer already holds the completed command, so the word is added to it without the
    // wait in says().
    await sends(user, 'addition');
    await allows(user, 'get-sum');
    await isAnswered(user, 'The sum of 2 and 3 is 5.');
    // Picks the last request that ended in a tool result, as requests of other tasks may have been
    // recorded after it.
    const asked = JSON.stringify(provider.chats.findLast(({ messages }) => messages.at(-1)?.role === 'tool'));
    // Within [^"]* no quote may occur, so "addition" has to stand in the same string as the
    // expanded command.
    expect(asked).toMatch(/A change is done when you have seen it work.*Explain this to me[^"]*: addition/);

    const documents = tempFolder();
    const days = 'Nothing of note happened on this day.\n\n'.repeat(500);
    // The secret has about 19,500 characters of filler on either side. The ballast adds 1,750,000
    // × 3 = 5,250,000 bytes, which takes the file over the size from which it is indexed.
    writeFiles(documents, { 'diary.txt': `${days}${SECRET}\n\n${days}${BALLAST}` });
    // Gives the right answer only if the passage was put into the first message, so a failed
    // retrieval shows up as "No idea."
    provider.script(({ messages }) => (`${messages[0]?.content}`.includes(SECRET) ? 'Under a turnip.' : 'No idea.'));
    await user.presses('Control+u');
    await user.hears(/^Cancel$/);
    await user.presses('Control+a');
    await user.types(`${join(documents, 'diary.txt')}\n`);
    await user.sees(/^Indexed · /);
    await says(user, 'Tell me where the keeper hid it.');
    await isAnswered(user, 'Under a turnip.');

    // The status is read from the tool's own result, so "passed" appears only if the page check
    // reported it.
    provider.script(
      { call: 'frontend_qa', args: { url: site.origin, expected_text: ['Welcome'] } },
      ({ messages }) => `The check has ${JSON.parse(`${messages.at(-1)?.content}`).status}.`,
    );
    await user.presses('Control+t');
    await page.getByRole('tab', { name: 'about:blank' }).waitFor();
    await page.getByRole('textbox', { name: 'Address' }).click();
    await user.types(`${site.origin}\n`);
    await page.getByRole('tab', { name: 'Shop' }).waitFor();
    // The address field had the focus last, so the composer has to be clicked before writing.
    await user.field.click();
    await says(user, 'Look at the page');
    await allows(user, 'frontend_qa');
    await isAnswered(user, 'The check has passed.');

    provider.script(
      { call: 'spawn_task', args: { title: 'Paint the shop', prompt: 'Choose a colour' } },
      'Handed over.',
    );
    await says(user, 'Let another task do the colours');
    await isAnswered(user, 'Handed over.');
    await page.getByRole('complementary', { name: 'Spawned tasks' }).getByText('Paint the shop').click();
    await page.getByRole('article').getByText('Choose a colour').waitFor();

    provider.when('The decision:', 'Keep one repository.');
    await user.presses('Control+k');
    await page.getByRole('combobox', { name: 'Search commands, tasks and files' }).click();
    await user.types('weigh');
    await page.getByRole('option', { name: /^weigh-decision/ }).click();
    // The second dialog shows the model's answer to the first one, and is sent on unchanged.
    for (const question of ['Which decision shall be weighed?', 'Keep one repository.']) {
      await user.reads(question);
      await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click();
    }

    // Back to the task in which the loop was started, whose answer came in while the others were
    // at work.
    await opensTask(user, 'New conversation');
    await isAnswered(user, 'The build is green.');
    expect(user.stumbles).toEqual([]);
    await user.quits();
  });

  test('goes on after a crash, after a restore of encrypted data, and from the command line', async () => {
    const provider = await startProvider();
    const { start, runCommand } = await install(provider.settings);
    // The queue lives in the test process, so it goes on across the crash and the restarts: one
    // answer each for the stalled turn, the next one, the turn lost by the restore, and the
    // command line.
    provider.script(['Half a thought', { stall: true }], 'Here is the rest.', 'Soon forgotten.', 'From the shell.');
    let user = await start();
    await says(user, 'Think aloud');
    await user.sees('Half a thought');
    // The task must be stored before the kill, or there would be nothing to recover.
    await expect.poll(() => user.call(conversation.list)).toMatchObject([{ title: 'Think aloud' }]);
    // Looked at before the kill, because the variable then gets a new user and the list of this
    // one is out of reach.
    expect(user.stumbles).toEqual([]);
    await user.kills();

    user = await start();
    await opensTask(user, 'Think aloud');
    await user.sees('Recovered after interruption');
    await says(user, 'Go on');
    await isAnswered(user, 'Here is the rest.');

    await opensSettings(user, 'Storage & Recovery');
    await user.fills('New passphrase (min 8 chars)', 'eight chars');
    await user.fills('Confirm passphrase', 'eight chars');
    await user.click('Encrypt database');
    await user.sees('Encrypt database complete.');
    await user.click('Create backup now');
    await user.sees('Create backup complete.');
    // The daily backup may replace today's file at any moment.
    const { backupDir, latestBackup } = await user.call(persistence.getStatus);
    // A copy under a fixed name gives the restore below a button that can be named, with a content
    // that no longer changes.
    copyFileSync(latestBackup!.path, join(backupDir, 'oskavel-2020-01-01.db'));
    await user.presses('Escape');
    await user.field.click();
    // Written after the copy was made, so the restore has to make it disappear.
    await says(user, 'One more thought');
    await isAnswered(user, 'Soon forgotten.');

    await opensSettings(user, 'Storage & Recovery');
    await user.click(/^Restore from backup/);
    // The wait is set up before the click, so that a quick reload cannot be missed.
    const reloaded = user.page.waitForEvent('load');
    await user.click('Restore, oskavel-2020-01-01.db');
    await reloaded;
    await opensTask(user, 'Think aloud');
    await user.sees('Here is the rest.');
    // count() does not wait, so it proves something only because the older answer was seen first.
    expect(await user.page.getByText('Soon forgotten.').count()).toBe(0);

    // The window shows a task's id nowhere.
    const [task] = await user.call(conversation.list);
    expect(user.stumbles).toEqual([]);
    await user.quits();
    const { status, stdout } = await runCommand('run', '--conv', task!.id);
    expect([status, stdout]).toEqual([0, expect.stringContaining('From the shell.')]);
    // The request made from the command line must carry the restored history, not just the new
    // prompt.
    expect(JSON.stringify(provider.chats.at(-1))).toContain('Here is the rest.');
  });
});

/**
 * To be called from within a test, since the closing is tied to the test that is running. It then
 * happens on failure too.
 */
async function startProvider() {
  const provider = await startScriptedProvider({ strict: true });
  onTestFinished(provider.close);
  return provider;
}

/**
 * For a composer that should be ready by itself: it waits until the user can write and does not
 * click.
 */
async function says(user: User, text: string, button?: string): Promise<void> {
  await user.canWrite();
  await sends(user, text, button);
}

async function sends(user: User, text: string, button = 'Send'): Promise<void> {
  await user.types(text);
  // Waits until the named button can be used, so that Enter is not pressed before the text has
  // been taken in. The exact name also tells sending from steering and queueing.
  await user.page.getByRole('button', { name: button, exact: true, disabled: false }).waitFor();
  await user.presses('Enter');
}

async function isAnswered(user: User, answer: string): Promise<void> {
  await user.page.getByRole('article').getByText(answer).waitFor();
  // The answer may be visible while the turn still runs. The return of the Send button marks its
  // end, so the next message starts a new turn.
  await user.page.getByRole('button', { name: 'Send', exact: true }).waitFor();
}

async function allows(user: User, call: string): Promise<void> {
  // Waits for the dialog that names this very call, so that no other request is allowed by
  // mistake.
  await user.page.getByRole('dialog', { name: 'Allow this action?' }).getByText(call).waitFor();
  await user.reads(call);
  await user.click('Allow');
}

async function opensTask(user: User, title: string): Promise<void> {
  // Returns right after the click, so callers have to wait for something in the task they expect.
  await user.page.getByRole('list', { name: 'recent tasks' }).getByText(title).click();
}

async function opensSettings(user: User, name: string): Promise<void> {
  await user.click('Settings');
  await user.page.getByRole('combobox', { name: 'Search settings' }).click();
  // The line break is the Enter that opens the hit. The panel of that name must be there before
  // callers use its fields.
  await user.types(`${name}\n`);
  await user.page.getByRole('tabpanel', { name }).waitFor();
}
