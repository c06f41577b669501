/*
 * Drives the Customize view by clicking through a real page, while skills, connectors and plugins
 * live in a temporary user data folder. The server list, one skill and a substitute for npx are
 * written first, and the view is then set up on top of them. Helpers find controls by role and
 * visible text. Single bridge calls are answered or refused by the tests where a dialog, a browser
 * or a failure is needed, and view.sent shows what reached the bridge.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { expect, test } from 'vitest';
import { ccImport, mcp, plugins, settings, skills } from '#bridge';
import { revealDialogs } from '#tests/dialogs';
import { localServer, writeServerList } from '#tests/mcp';
import { tempFolder, writeFiles } from '#tests/temp';
import { hold, useView } from '#tests/view';

/**
 * Two folders, because one is the user data the application works in and the other holds only
 * programs and goes on the PATH.
 */
const [userData, programs] = [tempFolder(), tempFolder()];
/**
 * The text 'Buy milk' is what the preview test looks for at the end of its path. The npx script
 * also borrows this server's command and first argument.
 */
const notes = localServer('notes', { resources: 2, contents: { 'note:1': [{ uri: 'note:1', text: 'Buy milk' }] } });
/**
 * The id comes back in the wizard test as the tool pattern gmail__*.
 */
const gmail = { id: 'gmail', name: 'Mail', transport: 'sse', url: 'https://a.test', auth: 'google-oauth' } as const;
const hosted = { id: 'hosted', name: 'Hosted', transport: 'sse', url: 'https://b.test', auth: 'oauth' } as const;
// Of the four, notes is the one written without enabled: false, and its resources are the ones the
// tests open.
writeServerList(userData, [
  notes,
  { ...gmail, enabled: false },
  { ...hosted, enabled: false },
  { ...localServer('node-repl'), enabled: false },
]);
// A real npx would download what the test pastes.
writeFileSync(join(programs, 'npx'), `#!/bin/sh\nexec "${notes.command}" "${notes.args?.[0]}" '{}'\n`, { mode: 0o755 });
// license, model and autoInvoke are here so that the first test can tell whether a save from the
// editor keeps them while it replaces the body 'Old'.
writeFiles(userData, {
  'skills/mine.md': '---\nname: Mine\ndescription: Own\nlicense: MIT\nmodel: m\nautoInvoke: false\n---\nOld',
});

/**
 * The programs folder comes first in PATH, so npx resolves to the script above even where a real
 * one is installed.
 */
const view = useView<typeof import('../../tests/looks/interface.test-page')>({
  page: new URL('../../tests/looks/interface.test-page.tsx', import.meta.url),
  userData,
  env: { PATH: `${programs}${delimiter}${process.env.PATH}` },
});

const region = (name: string) => view.page.getByRole('region', { name, exact: true });
/**
 * Without a name this matches whichever dialog is open; with two open at once, a name is needed to
 * tell them apart.
 */
const dialog = (name?: string) => view.page.getByRole('dialog', { name });
/**
 * The default scope skips the children of body that are inert, so a button beneath an open dialog
 * is not matched in place of one that can be pressed.
 */
const button = (name: string, within = view.page.locator('body > :not([inert])')) =>
  within.getByRole('button', { name, exact: true });
const field = (name: string) => dialog().getByRole('textbox', { name });
/**
 * Finds a list item by the whole text of something inside it. A skill can thus be found by its own
 * name, 'Mine', or by its origin, 'plugin: my-plugin'.
 */
const row = (column: string, text: string) =>
  region(column)
    .getByRole('listitem')
    .filter({ has: view.page.getByText(text, { exact: true }) });
const text = (shown: string) => view.page.getByText(shown, { exact: true }).waitFor();
/**
 * Looks in the store's history and not on the page, so a message that has already faded still
 * counts.
 */
const toast = (message: string) =>
  expect
    .poll(() => view.inPage(({ useToastStore }) => useToastStore.getState().history.map(({ message }) => message)))
    .toContain(message);
const pressEscape = () => view.page.keyboard.press('Escape');

/**
 * A test that must prepare the page before Customize appears calls view.open and show itself.
 */
async function open(): Promise<void> {
  await view.open();
  await show();
}

async function show(): Promise<void> {
  await button('Customize').click();
  await region('Skills').waitFor();
}

/**
 * The button is searched for within the row, since other skills may offer an action of the same
 * name.
 */
async function act(skill: string, action: string): Promise<void> {
  await row('Skills', skill).hover();
  await button(action, row('Skills', skill)).click();
}

test('an edit outlives Escape and a failed save, and the skill survives its own save', async () => {
  await open();
  await row('Skills', 'verify').getByText('bundled').waitFor();
  // count() does not wait. The wait for the label on 'verify' makes sure that the list is drawn
  // before an absence is checked.
  expect(await row('Skills', 'Mine').getByText('bundled').count()).toBe(0);
  // Switched on before the edit, so that the last check of the switch shows whether saving leaves
  // this state alone.
  await view.page.getByRole('switch', { name: 'Mine' }).click();
  await act('Mine', 'Edit');
  // A single space counts as no content.
  await field('Content').fill(' ');
  await text('Issues: content is required');
  await field('Content').fill('New');
  // The first Escape closes the editor and the second the Customize view; show() then opens the
  // view from the chat again. 'New' was never saved, so only a draft can bring it back.
  await pressEscape();
  await pressEscape();
  await show();
  await act('Mine', 'Edit');
  // Only the next update fails. The second press of Save sends the same draft without anything
  // being typed again.
  view.refuseNext(skills.update, 'The disk is full');
  await button('Save').click();
  await toast('Failed to save skill: The disk is full');
  await button('Save').click();
  await dialog().waitFor({ state: 'detached' });
  const saved = readFileSync(join(userData, 'skills/mine.md'), 'utf8');
  for (const kept of ['license: MIT', 'model: m', 'autoInvoke: false', 'New']) expect(saved).toContain(kept);
  expect(await view.page.getByRole('switch', { name: 'Mine' }).isChecked()).toBe(true);

  // Cancel, unlike Escape, drops the draft: the editor opens again with the saved 'New' and not
  // with 'Dropped'.
  await act('Mine', 'Edit');
  await field('Content').fill('Dropped');
  await button('Cancel').click();
  await act('Mine', 'Edit');
  expect(await field('Content').inputValue()).toBe('New');
  // Deleted through the bridge while its editor is open, the skill must take the dialog away with
  // it.
  await view.call(skills.delete, 'mine');
  await dialog().waitFor({ state: 'detached' });
});

test('the wizard keeps what was typed until the skill is created', async () => {
  await open();
  await button('+ New').click();
  await text('name is required, description is required');
  // Typed without choosing a field, so the name must have the focus as soon as the wizard opens.
  await view.page.keyboard.type('Mail sorter');
  await field('Description').fill('Sorts');
  await pressEscape();
  // Opened again by another control. Nothing is typed a second time, so the created skill proves
  // that name and description were kept.
  await button('Create new skills').click();
  await button('Next').click();
  await button('+ gmail__*').click();
  await button('Next').click();
  view.refuseNext(skills.create, 'The disk is full');
  await button('Create').click();
  await toast('Failed to create skill: The disk is full');
  await button('Create').click();
  await dialog().waitFor({ state: 'detached' });
  // The id comes from the name: 'Mail sorter' becomes 'mail-sorter'.
  expect(await view.call(skills.list)).toContainEqual(
    expect.objectContaining({ id: 'mail-sorter', description: 'Sorts', allowedTools: ['gmail__*'] }),
  );
  // Once the skill exists the draft is gone, and the next wizard starts empty.
  await button('+ New').click();
  expect(await field('Name').inputValue()).toBe('');
  await button('Cancel').click();
  await act('Mail sorter', 'Delete');
  await button('OK', dialog('Delete skill "Mail sorter"?')).click();
  await row('Skills', 'Mail sorter').waitFor({ state: 'detached' });
});

test('a connector is added from the standard paste after consent; one that needs a token asks first', async () => {
  await view.open();
  await revealDialogs(view.page);
  await show();
  await button('+ Add').click();
  await button('Add', dialog().getByRole('article', { name: 'GitHub' })).click();
  // A connector that lacks its token is not added at once: its entry lands in the JSON field with
  // an empty value to fill in.
  await view.page.getByText(/^Fill in GITHUB_PERSONAL_ACCESS_TOKEN.*, then press Add connector\.$/).waitFor();
  const entry = JSON.parse(await field('Connector JSON').inputValue());
  expect(entry).toMatchObject({ id: 'github', env: { GITHUB_PERSONAL_ACCESS_TOKEN: '' } });
  expect(entry).not.toHaveProperty('category');
  // Checked before the next paste, to show that pressing Add on the GitHub card sent nothing.
  expect(view.sent(mcp.addServer)).toEqual([]);

  // The key 'x' becomes the connector's name. Its command finds the npx script, which ignores the
  // pasted arguments and starts the local notes server with empty options.
  await field('Connector JSON').fill('{"mcpServers": {"x": {"command": "npx", "args": ["-y", "p"]}}}');
  const consent = view.page.getByRole('button', { name: 'Run this command' });
  await button('Add connector').click();
  await view.page.getByText('npx -y p').waitFor();
  // Escape counts as a refusal of the command. The paste stays in the field, so the connector can
  // be tried again at once.
  await pressEscape();
  await text('Connector not added — local command was not approved.');
  await button('Add connector').click();
  await consent.click();
  const added = region('Connectors').getByRole('listitem', { name: 'x', exact: true });
  await added.getByText('stdio').waitFor();
  // 'Connected' is reached only if the approved command was really started.
  await added.getByText('Connected', { exact: true }).waitFor();
});

test('a list that cannot be read says why; after the repair resources can be previewed', async () => {
  // Replaced before the page opens, so that the very first load fails. The returned function puts
  // the real answer back.
  const repair = view.answer(mcp.list, () => Promise.reject(new Error('Unexpected token ]')));
  await open();
  await region('Connectors').getByText('Unexpected token ]').waitFor();
  repair();
  await button('Retry', region('Connectors')).click();
  await button('Resources', row('Connectors', 'notes')).click();
  await button('Load more templates').click();
  // Two entries must be listed after the second page, so it has to be added to what was there.
  await expect.poll(() => region('Connectors').getByText('note:{n}').count()).toBe(2);
  await button('Preview').last().click();
  await dialog('Resource preview').getByText('Buy milk').waitFor();
});

test('without a keyring, "Reauthorize" first asks whether the tokens may be stored', async () => {
  view.answer(settings.grantPlaintextConsent, () => null);
  view.answer(mcp.reauthorize, (serverId) => ({ serverId, status: 'connected' as const }));
  await open();
  // The button is pressed twice, but the 'Cancel' round must not reach the server: one call for
  // 'hosted' is expected in the end, from the 'OK' round.
  for (const answer of ['Cancel', 'OK']) {
    await button('Reauthorize').click();
    await button(answer, dialog()).click();
  }
  await toast('Connector authorization completed');
  expect(view.sent(mcp.reauthorize)).toEqual([['hosted']]);
});

test('the Google sign-in stays busy when the view is closed and opened again', async () => {
  // Keeps the sign-in unfinished until release(), so that the view can be closed and opened in the
  // middle of it.
  const browser = hold();
  view.answer(settings.isEncryptionAvailable, () => true);
  view.answer(settings.saveGoogleCredentials, () => null);
  view.answer(mcp.setupGoogleOAuth, () => browser.wait.then(() => null));
  await open();
  await view.page.getByPlaceholder('client_id').fill(' id ');
  await view.page.getByPlaceholder('client_secret').fill(' secret ');
  await button('Save credentials').click();
  await text('Credentials saved. Click Connect to authorize.');
  // The blanks around ' id ' and ' secret ' are cut off before the credentials are sent.
  expect(view.sent(settings.saveGoogleCredentials)).toEqual([['id', 'secret']]);
  await button('Connect Google').click();
  await button('Waiting…').waitFor();
  await button('Back to chat from Customize').click();
  await show();
  await button('Waiting…').waitFor();
  // The secret must not come back into the field when the view is opened again.
  expect(await view.page.getByPlaceholder('client_secret').inputValue()).toBe('');
  browser.release();
  await toast('Google account connected');
  await button('Connect Google').waitFor();
});

test('plugins are installed, switched off, removed and brought back', async () => {
  await open();
  await button('+ Install').click();
  // Null stands for a directory picker that was closed without a choice.
  view.answer(plugins.pickDirectory, () => null);
  await button('Pick directory').click();
  await text('No directory selected');
  await view.page.getByRole('tab', { name: 'Paste manifest' }).click();
  // The message about the directory belongs to its own tab and must be gone as soon as another is
  // shown.
  expect(await dialog().getByRole('alert').count()).toBe(0);
  // Nothing is typed here: the manifest that the tab offers from the start is what installs as
  // my-plugin.
  await button('Install').click();
  await row('Skills', 'plugin: my-plugin').waitFor();
  await expect.poll(() => region('Plugins').locator('h3').allTextContents()).toEqual(['Custom', 'Engineering']);
  await view.page.getByRole('switch', { name: 'My Plugin' }).click();
  // A plugin that is switched off takes its skills out of the Skills column.
  await row('Skills', 'plugin: my-plugin').waitFor({ state: 'detached' });

  await row('Plugins', 'Maintenance').getByRole('button').click();
  await button('Remove').click();
  await button('OK', dialog('Remove plugin "Maintenance"? Files on disk will be deleted.')).click();
  await toast('Plugin removed');
  await button('+ Install').click();
  await view.page.getByRole('tab', { name: 'Bundled catalog' }).click();
  await button('Install').click();
  // Maintenance was the only bundled plugin missing, so installing it leaves the catalog empty.
  await text('No bundled plugins are missing from the installed set.');
  await row('Plugins', 'Maintenance').waitFor();
});

test('"Re-sync" asks before it overwrites an import, whose skills can be ejected', async () => {
  const bundle = tempFolder();
  // The name 'Docs!' is shown as it stands in questions, while the import itself goes by the id
  // 'docs'.
  writeFiles(bundle, {
    '.claude-plugin/plugin.json': '{ "name": "Docs!" }',
    'skills/letters/SKILL.md': '---\nname: Letters\n---\nDear',
  });
  view.answer(ccImport.pickExtraRoot, () => bundle);
  await open();
  // Walks the whole way to the found bundle; on the second round the same folder offers 'Re-sync'
  // where it offered 'Install'.
  async function press(action: string) {
    await button('↓ Import').click();
    await button('+ Add root').click();
    await button(action).click();
  }
  await press('Install');
  await toast('Imported "docs" with 1 skill');
  await press('Re-sync');
  const question = dialog('Re-sync "Docs!"? Changes made to its skills here are lost.');
  await button('Cancel', question).click();
  await button('Re-sync').click();
  await button('OK', question).click();
  await dialog('Install plugin').waitFor({ state: 'detached' });
  // Only two calls may have gone out: the first without overwrite, the second with it. The
  // cancelled question sent none.
  expect(view.sent(ccImport.install)).toEqual([[{ sourcePath: bundle }], [{ sourcePath: bundle, overwrite: true }]]);

  await act('plugin: docs', 'Eject as user skill');
  await button('OK').click();
  await toast('Ejected as user skill "letters"');
});
