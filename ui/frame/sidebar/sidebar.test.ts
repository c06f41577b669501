/*
 * Drives the sidebar as a user would, by role, label and keyboard, and checks both what the page
 * shows and what went over the bridge. The tests put projects or tasks in the back end, size the
 * window and open the frame, then act. `view.refuseNext` and `view.answer` stage the replies of
 * the bridge, so they must be set before the click or key that causes the call. `view.sent` then
 * tells which calls went out, and `view.inPage` reaches the stores where no control is at hand.
 */
import { describe, expect, test } from 'vitest';
import { conversation, files, projects, turn, windowControls } from '#bridge';
import { useFrameView } from '../app/fixtures/frame-view';

const { view, open, newTask, startTurn, button, dialog, toasts } = useFrameView();

/**
 * The pattern is bound at the start alone, so an item is found even if more text follows its name:
 * `item('Rename')` would match "Rename project" too. The name goes into a regular expression
 * unescaped, so one with a dot or a bracket would be read as a pattern.
 */
const item = (name: string) => view.page.getByRole('menuitem', { name: new RegExp(`^${name}`) });
const search = () => view.page.getByLabel('Search tasks', { exact: true });
/**
 * Reads the `aria-label` of the focused element, so a field labelled in another way would give
 * null here.
 */
const focusedName = () => view.page.evaluate(() => document.activeElement?.ariaLabel);

describe('projects', () => {
  test('are created, renamed and archived', async () => {
    await view.call(projects.create, { name: 'Ledger API' });
    await open();
    const { keyboard } = view.page;
    await button('New project').click();
    await keyboard.type('ledger   api\n');
    // The typed name differs from the existing one in case and in the number of spaces, and still
    // counts as taken.
    await view.page.getByText('A project named "Ledger API" already exists.').waitFor();
    await view.page.getByLabel('Project name').fill(' Shop ');
    // Refuses one call. The dialog must stay open with its text, because the next Enter is pressed
    // without filling in the name again.
    view.refuseNext(projects.create, 'The disk is full');
    await keyboard.press('Enter');
    await view.page.getByText('Failed to create project. Please try again.').waitFor();
    await keyboard.press('Enter');
    await dialog('New project').waitFor({ state: 'detached' });
    // The retry comes last in the list. The name typed as " Shop " must arrive trimmed.
    expect(view.sent(projects.create).at(-1)).toEqual([{ name: 'Shop', path: null, description: null }]);

    await button('Project actions: Shop').click();
    // This project was created with a null path, so there is nothing to copy.
    expect(await item('Copy path').isDisabled()).toBe(true);
    await item('Rename project').click();
    // Types without clicking or filling: the form must take the focus and leave the cursor at the
    // end of "Shop", or the result would not be "Shops".
    await keyboard.type('s\n');
    await button('Project actions: Shops').click();
    await item('Archive project').click();
    await dialog('Archive "Shops"? Tasks are retained.').getByText('OK').click();
    await button('Shops').waitFor({ state: 'detached' });
  });

  test('keep their home open when a new task could not be assigned', async () => {
    const { id } = await view.call(projects.create, { name: 'Notes' });
    await open();
    await button('Notes').click();
    view.refuseNext(projects.assignConversation, 'The disk is full');
    await button('Start new session').click();
    await expect.poll(toasts).toEqual(['Assign failed: The disk is full']);
    // The refused assignment leaves the project without a session, and its dialog must still be
    // there for the second try.
    await dialog('Notes').getByText('0 sessions').waitFor();
    await button('Start new session').click();
    await dialog('Notes').waitFor({ state: 'detached' });
    const task = await view.inPage(({ useChatStore }) => useChatStore.getState().activeConversationId);
    expect((await view.call(conversation.get, task!)).projectId).toBe(id);
  });
});

test('in a narrow window each Escape closes one thing of the drawer, and the turn runs on', async () => {
  await view.call(projects.create, { name: 'Field' });
  const task = await newTask('Long work');
  // The stalled script keeps the turn running through the whole test, so an Escape that got past
  // the drawer would have a turn to interrupt.
  view.provider.script(['Working', { stall: true }]);
  await view.resize({ width: 800, height: 600 });
  await open(task);
  await startTurn(task);
  await view.page.keyboard.press('Control+b');
  const { page } = view;
  const row = dialog('Navigation').getByTitle('Long work', { exact: true });
  const taskMenu = () => row.click({ button: 'right' });
  // Each entry is opened from the drawer and closed by one Escape. The drawer itself has nothing
  // to show and must stand last, since the loop expects it open before every entry.
  const things = [
    { show: taskMenu, shown: page.getByRole('menu', { name: 'Task actions' }) },
    { show: () => taskMenu().then(() => item('Rename').click()), shown: page.getByLabel('Rename task') },
    { show: () => taskMenu().then(() => item('Delete').click()), shown: dialog('Delete "Long work"?') },
    { show: () => button('New project').click(), shown: dialog('New project') },
    { show: () => button('Field').click(), shown: dialog('Field') },
    { show: () => {}, shown: dialog('Navigation') },
  ];
  for (const { show, shown } of things) {
    expect(await dialog('Navigation').count()).toBe(1);
    await show();
    await shown.waitFor();
    await page.keyboard.press('Escape');
    await shown.waitFor({ state: 'detached' });
  }
  expect(view.sent(turn.interrupt)).toEqual([]);

  // The drawer is closed by now, so this is the button on the rail. The focus is polled because it
  // arrives a frame after the drawer has opened.
  await button('Search').click();
  await expect.poll(focusedName).toBe('Search tasks');
  await row.click();
  await dialog('Navigation').waitFor({ state: 'detached' });
});

test('a narrow window starts without a drawer, shows one at a time, and gives the column back', async () => {
  const drawers = () =>
    expect.poll(() => view.page.locator('[aria-modal]').evaluateAll((all) => all.map(({ ariaLabel }) => ariaLabel)));
  await view.resize({ width: 800, height: 600 });
  await open();
  await drawers().toEqual([]);
  await view.page.keyboard.press('Control+b');
  await drawers().toEqual(['Navigation']);
  // Opening a tool must replace the navigation drawer and not lie over it. The search request
  // below checks the way back.
  await view.inPage(({ useUiStore }) => useUiStore.getState().setActiveTool('plan'));
  await drawers().toEqual(['Workspace panel']);
  await view.inPage(({ useUiStore }) => useUiStore.getState().requestSearchFocus());
  await drawers().toEqual(['Navigation']);
  await view.page.keyboard.press('Escape');
  await drawers().toEqual([]);
  // Escape has just closed the drawer, yet the search field must return with the width alone,
  // without a key or a click.
  await view.resize({ width: 1280, height: 800 });
  await search().waitFor();
});

describe('the menu bar', () => {
  test('edits the field that had the focus', async () => {
    await open();
    await view.page.evaluate(() => navigator.clipboard.writeText('pasted'));
    await search().pressSequentially('ab');
    // Puts the cursor between "a" and "b", so the paste gives "a" + "pasted" + "b". It shows that
    // the field kept its cursor while the menu had the focus.
    await search().press('ArrowLeft');
    await button('File').click();
    await button('Edit').hover();
    await item('Paste').click();
    await expect.poll(() => search().inputValue()).toBe('apastedb');
    // Cut takes the whole text only if the selection made by the first item survives the opening
    // of the menu for the second.
    for (const name of ['Select all', 'Cut']) {
      await button('Edit').click();
      await item(name).click();
    }
    const clipboard = await view.page.evaluate(() => navigator.clipboard.readText());
    expect([await search().inputValue(), clipboard, await focusedName()]).toEqual(['', 'apastedb', 'Search tasks']);
  });

  test('follows the window, and sets the working folder unless the chooser is cancelled', async () => {
    await open();
    await view.push(windowControls.onMaximizedChanged, true);
    await button('Window').press('ArrowDown');
    await item('Restore').waitFor();
    await view.page.keyboard.press('Escape');

    await view.page.keyboard.press('Control+b');
    await view.resize({ width: 760, height: 600 });
    const folder = { path: '/code/shop', name: 'shop' };
    // The first round answers null, as a cancelled chooser does, and the second a folder. Two
    // rounds must therefore end in one toast and one `setWorkdir` call.
    const picks = [null, folder];
    view.answer(files.pickWorkdir, () => picks.shift() ?? null);
    view.answer(files.setWorkdir, () => folder);
    for (let pick = 0; pick < 2; pick++) {
      await button('Menu').click();
      await item('Open folder…').click();
    }
    await expect.poll(toasts).toEqual(['Working folder set: shop']);
    expect(view.sent(files.setWorkdir)).toEqual([['/code/shop']]);
  });
});
