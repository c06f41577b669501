/*
 * Tests the file search, the command menu and its workflow editor by working the page as a user
 * would. A test prepares tasks, files or provider replies through the fixture, opens a palette by
 * its shortcut and reads rows, focus, toasts or sent calls. Bridge calls can be answered, refused
 * or held back, which puts failures and late arrivals at a known moment.
 */
import { expect, test } from 'vitest';
import { chat, conversation, files, sessions, workflows } from '#bridge';
import { hold } from '#tests/view';
import { usePanelView } from '../fixtures/panel-view';

const { view, open, show, newTask, panel, button, toasts, focusedName, writeFiles } = usePanelView();

const press = (key: string) => view.page.keyboard.press(key);
const menu = () => view.page.getByRole('dialog', { name: 'Command menu' });
/**
 * By default Playwright also accepts a part of the name, so a short one such as "Save" could match
 * several buttons.
 */
const inMenu = (name: string) => menu().getByRole('button', { name, exact: true });
const rows = () => view.page.getByRole('dialog').getByRole('option');
/**
 * The title holds the bare label, while the text of a menu row also has its detail, shortcut and
 * kind.
 */
const titles = () => rows().evaluateAll((all) => all.map((row) => row.getAttribute('title')));
const highlighted = () => view.page.getByRole('dialog').getByRole('option', { selected: true }).getAttribute('title');
const tabs = () => view.page.getByRole('tablist', { name: 'Workspace resources' }).getByRole('tab').allTextContents();

async function search(shortcut: string, text: string): Promise<void> {
  // The press puts the focus on the chat input first. The text then goes to whatever has the
  // focus, so the palette must have taken it by the first letter.
  await view.page.locator('[data-chat-input]').press(`Control+${shortcut}`);
  await view.page.keyboard.type(text);
}

test('a file has one tab, from quick open, the menu, the tree and a link', async () => {
  writeFiles({ 'a/p/p.txt': '', 'lib/mapper.py': '', 'docs/App.md': '# App', 'にほん.txt': '' });
  const task = await newTask();
  view.provider.script('See docs/App.md:1 for more.');
  await view.call(chat.send, { conversationId: task, content: 'Where?', model: view.provider.model });
  await open(task);
  const shown = () => panel().getByLabel('File preview').getByText('# App').waitFor();

  await search('p', 'app');
  // Best match first: "App" begins a file name, then stands inside "mapper", and in a/p/p.txt the
  // letters are merely scattered.
  await expect.poll(titles).toEqual(['docs/App.md', 'lib/mapper.py', 'a/p/p.txt']);
  const field = view.page.getByRole('combobox', { name: 'Find a file' });
  await field.clear();
  const composition = await view.compose('にほん');
  // Read before the composition is confirmed: the list has to follow the text while it is still
  // being composed.
  await expect.poll(titles).toEqual(['にほん.txt']);
  await composition.confirm('にほん');
  await field.fill('docs/app');
  await expect.poll(titles).toEqual(['docs/App.md']);
  await press('Enter');
  await shown();

  await search('k', 'docs/app');
  await rows().getByText('docs/App.md').click();
  await show('files');
  await button('docs').click();
  await button('App.md').click();
  await view.page.locator('[data-file-ref]').click();
  await panel().getByText('Line 1').waitFor();
  await shown();
  // Quick open, the menu, the tree and the link in the reply have all opened the file by now, and
  // still there is one tab for it.
  expect(await tabs()).toEqual(['App.md', 'Files']);
});

test('names that read alike are listed once, and a source that fails can be tried again', async () => {
  // The same path twice makes two items with the same id, of which menuItems keeps the first.
  view.answer(files.walkProject, () => ({ files: ['f\ufffdr.txt', 'f\ufffdr.txt'], truncated: true }));
  await open(await newTask());
  // One call fails; the retry then gets the doubled list from above.
  view.refuseNext(files.walkProject, 'The disk is gone');
  await search('k', 'r.txt');
  await menu().getByText('Files: Error: The disk is gone').waitFor();
  await inMenu('Retry command sources').click();
  await menu().getByText('File index limited to 5,000 files.').waitFor();
  expect(await titles()).toEqual(['f\ufffdr.txt']);
});

test('the next letter lands where the chosen command has put the focus', async () => {
  await open(await newTask());
  const focusIsIn = (selector: string) =>
    expect.poll(() => view.page.evaluate((selector) => document.activeElement?.closest(selector) !== null, selector));
  const targets = {
    'Search tasks': '[placeholder^="Search tasks"]',
    Files: '#workspace-content',
    Terminal: '[data-terminal-id]',
    'Switch model': '[role="dialog"], [role="menu"], [role="listbox"]',
  };
  for (const [label, target] of Object.entries(targets)) {
    await search('k', label);
    expect(await highlighted()).toBe(label);
    await press('Enter');
    // Has to come before the focus check, because the menu is itself a dialog and would satisfy
    // the selector for "Switch model".
    await menu().waitFor({ state: 'detached' });
    await focusIsIn(target).toBe(true);
  }
});

test('the highlight stays on its task when others arrive above it', async () => {
  // The title of the first task lacks "zebra", so it can enter the list through the history answer
  // alone.
  const [late, wanted] = [await newTask('Found by its messages'), await newTask('Zebra one')];
  await newTask('Zebra two');
  const arrival = hold();
  // Listings without a query go through as usual. A search waits for the release and then finds
  // just the late task, once for each tab that searchHistory asks for.
  view.answer(sessions.list, async (options) => {
    if (!options?.query) return view.call(sessions.list, options);
    await arrival.wait;
    return (await view.call(conversation.list)).filter(({ id }) => id === late);
  });
  await open();
  await search('k', 'zebra');
  await expect.poll(titles).toHaveLength(2);
  await rows().getByText('Zebra one').hover();
  // With the pointer gone, a row that slides under it cannot move the highlight.
  await view.page.mouse.move(0, 0);
  arrival.release();
  await expect.poll(titles).toHaveLength(3);
  await press('Enter');
  await expect.poll(() => view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId)).toBe(wanted);
});

test('a script is kept until it is saved, and replaces no other without asking', async () => {
  await open();
  const script = menu().getByRole('textbox', { name: 'Workflow script' });
  const answer = (question: string, choice: string) =>
    view.page.getByRole('dialog', { name: question }).getByRole('button', { name: choice }).click();
  async function openEditor(): Promise<void> {
    await search('k', '');
    await inMenu('New workflow').click();
    await menu().getByText('meta: new-workflow').waitFor();
  }

  await openEditor();
  const scaffold = await script.inputValue();
  await inMenu('Dry run').click();
  await menu().getByText('1 call').waitFor();
  const written = `${scaffold}// mine`;
  await script.fill(written);
  await press('Escape');
  expect(await focusedName()).toBe('Search commands, tasks and files');
  // The first Escape led from the editor back to the list, and this one closes the menu. The
  // script has to outlive both.
  await press('Escape');
  await openEditor();
  await inMenu('Scaffold meta').click();
  await answer('Replace the script with the scaffold?', 'Cancel');
  expect(await script.inputValue()).toBe(written);

  view.refuseNext(workflows.save, 'The disk is full');
  await inMenu('Save').click();
  await menu().getByRole('alert').getByText('The disk is full').waitFor();
  await inMenu('Save').click();
  await inMenu('New workflow').click();
  // The later toast comes first. The successful save has also closed the editor, hence the second
  // click on "New workflow".
  expect(await toasts()).toEqual(['Saved new-workflow', 'Workflow save failed']);
  expect(await script.inputValue()).toBe(scaffold);

  await inMenu('Save').click();
  await answer('Replace the workflow "new-workflow"?', 'Cancel');
  // Without the list nobody can tell whether the name is taken, so saving has to stop with the
  // error instead of replacing a workflow unasked.
  view.refuseNext(workflows.list, 'The folder is locked');
  await inMenu('Save').click();
  await menu().getByRole('alert').getByText('The folder is locked').waitFor();
  // A script without its meta part cannot be saved.
  await script.fill('return 1');
  await expect
    .poll(() => menu().getByRole('button', { name: 'Save', disabled: true }).getAttribute('disabled'))
    .toBe('');
  // The refused save and the one that worked. Neither the cancelled question nor the locked folder
  // led to another call.
  expect(view.sent(workflows.save)).toEqual([[{ script: written }], [{ script: written }]]);
});
