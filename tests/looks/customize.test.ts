/*
 * Leads the Customize page and the memory dialog through filled, empty, failed and half-finished
 * states, and hands each to `look` under a name, some with a list of sizes. Content comes from two
 * sides: `view.call` stores real skills and memories, while `view.answer` replaces what a request
 * returns. An answer has to be in place before the page asks for it, so the tests set it before
 * they open the page, a tab or a drawer.
 */
import { beforeEach, test } from 'vitest';
import { ccImport, type McpServerView, type MemoryType, mcp, memory, plugins, settings, skills } from '#bridge';
import { NARROW, useLooks, WIDE } from '#tests/looks';

const { view, look } = useLooks();

/**
 * 198 characters without a space (18 times 11), to show how names, paths and errors wrap or get
 * cut off.
 */
const ENDLESS = 'delivery-attempts-'.repeat(11);
const region = (name: string) => view.page.getByRole('region', { name, exact: true });
const dialog = () => view.page.getByRole('dialog');
/**
 * With a dialog open, the parts of the body behind it are inert. Leaving them out keeps a button
 * of the same name there from matching as well.
 */
const click = (name: string) =>
  view.page.locator('body > :not([inert])').getByRole('button', { name, exact: true }).click();
const press = (key: string) => view.page.keyboard.press(key);

/**
 * The given fields are spread last, so they win over the defaults of a connected server that needs
 * no sign-in.
 */
function server(name: string, fields: Partial<McpServerView>): McpServerView {
  return {
    ...{ id: name, name, transport: 'stdio', auth: 'none', enabled: true, status: 'connected' },
    ...{ authStatus: 'not-required', ...fields },
  };
}

beforeEach(() => {
  view.answer(settings.isEncryptionAvailable, () => true);
  // One connector for each status: connected, disconnected, error and connecting. The failed one
  // also carries the endless name as its plugin and in its message.
  view.answer(mcp.list, () => [
    server('Notes', {}),
    server('Mail', { auth: 'google-oauth', transport: 'sse', authStatus: 'signed-out', status: 'disconnected' }),
    server(ENDLESS, { status: 'error', error: `spawn ${ENDLESS} ENOENT`, pluginId: ENDLESS }),
    server('Tracker', { auth: 'oauth', transport: 'streamable-http', status: 'connecting', authStatus: 'authorizing' }),
  ]);
});

async function open(): Promise<void> {
  await view.open();
  await click('Customize');
  await region('Skills').waitFor();
}

test('the columns, filled, empty and failed', async () => {
  const skill = { name: ENDLESS, description: `Finds ${ENDLESS}`, content: '# Deliveries' };
  // Stored in the real back end. The next test opens this skill and creates none itself, so it
  // depends on this one having run.
  await view.call(skills.create, skill);
  await open();
  await region('Plugins').getByText('Engineering').first().waitFor();
  await look('customize');

  const resources = [
    { uri: 'https://notes.test/1', name: 'Shopping' },
    { uri: `note:${ENDLESS}`, name: ENDLESS },
  ];
  // The cursor says that there are more resources than these two.
  view.answer(mcp.listResources, () => ({ items: resources, nextCursor: 'more' }));
  view.answer(mcp.listResourceTemplates, () => ({ items: [{ uriTemplate: 'note:{number}', name: 'A note' }] }));
  // Sixty lines, every second one endless, so the preview has to cope with both height and width.
  view.answer(mcp.readResource, () => [{ uri: 'note:1', text: `Buy milk\n${ENDLESS}\n`.repeat(30) }]);
  await click('Resources');
  await region('Connectors').getByText('A note').waitFor();
  await look('customize-resources');
  await region('Connectors').getByRole('button', { name: 'Preview' }).first().click();
  await dialog().getByText('Buy milk').first().waitFor();
  await look('customize-preview', [NARROW]);
  await press('Escape');
  for (const noun of ['skills', 'connectors']) await view.page.getByLabel(`Filter ${noun}`).fill('nothing like it');
  await look('customize-filtered', [NARROW]);

  const refuse = () => Promise.reject(new Error(`EACCES: permission denied, scandir '/${ENDLESS}'`));
  view.answer(skills.list, refuse);
  view.answer(plugins.list, refuse);
  view.answer(mcp.list, refuse);
  // Loading the page again makes it read the three lists anew, now that each of them fails.
  await open();
  await region('Plugins').getByRole('button', { name: 'Retry' }).waitFor();
  await look('customize-failed');
});

test('the flows and drawers', async () => {
  await open();
  await region('Skills').getByText(ENDLESS, { exact: true }).click();
  await dialog().getByLabel('Content').fill('');
  await look('customize-skill');
  // Puts back the stored text, so the draft no longer differs from the skill when Escape is
  // pressed.
  await dialog().getByLabel('Content').fill('# Deliveries');
  await press('Escape');

  await click('+ New');
  await look('customize-wizard-identity', [NARROW]);
  await dialog().getByLabel('Name').fill('mail-sorter');
  await dialog().getByLabel('Description').fill('Sorts the mail.');
  await click('Next');
  await look('customize-wizard-trigger', [NARROW]);
  await click('Next');
  await look('customize-wizard-preview', [NARROW]);
  await press('Escape');

  await click('+ Add');
  await look('customize-connectors', [NARROW]);
  await view.page.getByRole('tab', { name: 'JSON paste' }).click();
  // An unclosed brace is not valid JSON, which brings up the alert awaited below.
  await dialog().getByLabel('Connector JSON').fill('{');
  await click('Add connector');
  await dialog().getByRole('alert').waitFor();
  await look('customize-connector-refused', [NARROW]);
  await press('Escape');

  await region('Plugins').getByText('Maintenance').click();
  await dialog().getByText('Bundled assets').waitFor();
  await look('customize-plugin', [NARROW]);
  await press('Escape');
  view.answer(plugins.listBundledAvailable, () => [
    {
      id: 'maintenance',
      name: 'Maintenance',
      description: `Tidies ${ENDLESS}`,
      version: '1.0.0',
      category: 'Engineering',
    },
  ]);
  // One skill comes enabled and one disabled, so both states appear in the import list.
  view.answer(ccImport.discover, () => [
    {
      ...{ sourcePath: `/home/mara/${ENDLESS}`, pluginName: 'office', version: '2.1.0', description: 'Documents.' },
      skills: ['pdf', ENDLESS].map((slug) => ({
        ...{ slug, name: slug, description: 'Reads and writes documents.', enabled: slug === 'pdf' },
        supportingFileCount: 3,
      })),
    },
  ]);
  await click('+ Install');
  // The keys end up in the names of the looks, the values are the labels of the tabs.
  for (const [name, tab] of Object.entries({
    directory: 'From directory',
    manifest: 'Paste manifest',
    bundled: 'Bundled catalog',
    import: 'From Claude Code',
  })) {
    await view.page.getByRole('tab', { name: tab }).click();
    if (name === 'import')
      await dialog()
        .getByText(/^Show skills/)
        .click();
    await look(`customize-install-${name}`, [NARROW]);
  }
});

test('memory', async () => {
  await view.open();
  const composer = view.page.getByRole('textbox', { name: 'Message Oskavel' });
  await composer.press('Control+Alt+M');
  await dialog().getByText('Tell me something').waitFor();
  // This has to come before the first write, as the dialog is empty only until then.
  await look('memory-empty', [WIDE]);
  await press('Escape');

  const write = (name: string, type: MemoryType, description: string, body = 'Old') =>
    view.call(memory.write, { name, type, description, body });
  // No memory called `changelog` is ever written, so the links to it here and in `release` have no
  // target.
  await write('commit_style', 'feedback', 'Commits have no trailer', 'See [[release]] and [[changelog]].');
  await write('release', 'project', `Releases need ${ENDLESS}`, '[[changelog]]');
  await write('x'.repeat(60), 'reference', '');
  for (let n = 0; n < 20; n++) await write(`habit_${n}`, 'user', `Habit ${n}`);
  await composer.press('Control+Alt+M');
  await dialog().getByText('To write').waitFor();
  await look('memory');
  await click('Memory actions');
  await view.page.getByRole('menu').waitFor();
  await look('memory-actions', [NARROW]);
  await press('Escape');
  // Of the 23 memories written above, `release` alone has the type project, hence the 1.
  await click('Project 1');
  await look('memory-project', [WIDE]);
  await dialog().getByText('Releases need').click();
  await dialog().getByLabel('Body').fill('See ');
  // `fill` sets a text in one step. Real key presses follow, so that the list of suggestions opens
  // as it would for a user; the twenty habits match what is typed.
  await view.page.keyboard.type('[[habit');
  await view.page.getByRole('listbox').waitFor();
  await look('memory-editor');
});
