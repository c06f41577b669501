/*
 * Drives the memory dialog in a running page. Helpers find its controls by role and label,
 * `view.call` reads and writes memories without going through the dialog, and `view.sent` tells
 * what the page itself has asked for. Each test begins with no memories, writes its own and then
 * checks what the dialog shows, what is stored, or both.
 */
import { readFileSync, utimesSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { app, chat, type MemoryFile, type MemoryWriteInput, memory, workflows } from '#bridge';
import { hold, useView } from '#tests/view';

const view = useView();

/**
 * Without `exact`, the name would also match questions such as `Clear all memory entries?`, since
 * names are otherwise compared as substrings without regard to case.
 */
const dialog = () => view.page.getByRole('dialog', { name: 'Memory', exact: true });
const button = (name: string) => dialog().getByRole('button', { name, exact: true });
const field = (label: string) => dialog().getByLabel(label, { exact: true });
/**
 * The text matches as a substring, so `notes` would find `my_notes` as well. An action on the row
 * needs a text that only one row holds.
 */
const row = (text: string) => dialog().getByRole('listitem').filter({ hasText: text });
const shown = (text: string) => view.page.getByText(text).first().waitFor();
const press = (key: string) => view.page.keyboard.press(key);
const composer = () => view.page.locator('[data-chat-input]');

/**
 * `fields` is spread last, so it overrides the defaults. Without a `projectSlug` the memory is
 * listed under `__global__`.
 */
const write = (name: string, fields?: Partial<MemoryWriteInput>) =>
  view.call(memory.write, { name, type: 'user', body: 'Old', ...fields });
/**
 * Sorting and trimming make comparisons independent of the order of the list and of white space
 * around a body.
 */
const stored = async () =>
  ((await view.call(memory.list, {})) as MemoryFile[])
    .map((m) => `${m.projectSlug}/${m.name}: ${m.body.trim()}`)
    .sort();

async function show(): Promise<void> {
  // The shortcut is pressed only once the composer is there, as a key sent to a page that is not
  // drawn yet could be lost. The add button exists only in the list view, so waiting for it also
  // proves that no editor is open.
  await composer().waitFor();
  await press('Control+Alt+M');
  await button('Add memory entry').waitFor();
}

async function open(): Promise<void> {
  await view.open();
  await show();
}

async function answer(question: string, name: 'OK' | 'Cancel'): Promise<void> {
  await view.page.getByRole('dialog', { name: question }).getByRole('button', { name }).click();
}

// `void` drops the result, because Vitest would take a function returned from `beforeEach` for a
// teardown.
beforeEach(async () => void (await view.call(memory.clear)));

test('an edit stays in its project, links only within it, and outlives the dialog', async () => {
  await write('notes', { projectSlug: 'alpha' });
  await write('commit_style', { projectSlug: 'alpha' });
  // This name also contains `comm` but lies outside `alpha`, so the picker must leave it out.
  await write('commands');
  await open();
  await row('notes').click();
  await field('Body').fill('See ');
  // Typed key by key at the caret that `fill` leaves at the end, so that the picker follows each
  // input.
  await view.page.keyboard.type('[[comm');
  await expect.poll(() => view.page.getByRole('listbox').locator('code').allTextContents()).toEqual(['commit_style']);
  await press('Enter');
  expect(await field('Body').inputValue()).toBe('See [[commit_style]]');
  // One undo takes back the whole completion and leaves what was typed by hand.
  await press('Control+z');
  expect(await field('Body').inputValue()).toBe('See [[comm');

  await field('Body').fill('See [[Commit Style]]');
  // Closes the dialog with the edit unsaved. The text that is saved further down can come only
  // from the kept draft.
  await press('Escape');
  await dialog().waitFor({ state: 'detached' });
  await show();
  await row('notes').click();
  await button('Save').click();
  await row('notes').waitFor();
  // `[[Commit Style]]` counts as a link to `commit_style`, so no target is left to write.
  expect(await dialog().getByText('To write').count()).toBe(0);
  await view.restart();
  expect(await stored()).toEqual([
    '__global__/commands: Old',
    'alpha/commit_style: Old',
    'alpha/notes: See [[Commit Style]]',
  ]);
});

test('a draft that is taken up again does not overwrite what was written meanwhile', async () => {
  const { filePath } = await write('notes');
  // Two writes in one tick of the file system's clock would bear the same time.
  utimesSync(filePath, 1, 1);
  await write('other');
  await open();
  await row('notes').click();
  await field('Body').fill('Mine');
  // Going back keeps the draft `Mine`, along with the state of the memory it was begun from.
  // `Cancel` further down discards it, after which the editor shows `Theirs`.
  await button('← Back').click();
  await write('notes', { body: 'Theirs', description: 'Rewritten' });
  await row('Rewritten').click();
  await button('Save').click();
  await shown('Failed to write memory: Memory "notes" changed since it was opened.');
  // The refused save must not cost the user the text.
  expect(await field('Body').inputValue()).toBe('Mine');
  await button('Cancel').click();
  await row('notes').click();
  expect(await field('Body').inputValue()).toBe('Theirs');
});

test('neither a new memory nor a copy replaces another unasked', async () => {
  const long = 'x'.repeat(60);
  await view.open();
  await composer().waitFor();
  // Written after the page has opened but before the dialog has, so the dialog must load the list
  // when it is shown.
  await write('my_notes', { projectSlug: 'alpha' });
  await write(long, { body: '[[Foo]] [[foo]]' });
  await show();
  // `[[Foo]]` and `[[foo]]` are one target, counted twice although both stand in one memory.
  await button('[[foo]] ×2').click();
  expect([await field('Name').inputValue(), await field('Type').inputValue()]).toEqual(['foo', 'reference']);
  // Becomes `my_notes`, which exists in `alpha`. After the OK only the one under `__global__` is
  // left.
  await field('Name').fill('My Notes');
  await field('Body').fill('New');
  await button('Create').click();
  await answer('Replace the memory "my_notes"?', 'Cancel');
  // The memories written through `view.call` do not count here, so an empty list proves that
  // cancelling sent nothing.
  expect(view.sent(memory.write)).toEqual([]);
  await button('Create').click();
  await answer('Replace the memory "my_notes"?', 'OK');

  await row(long).hover();
  await row(long).getByRole('button', { name: 'Duplicate' }).click();
  // 55 characters and the five of `_copy` make 60, the length of the original name, so the end of
  // the name gives way to the suffix.
  const copy = `${'x'.repeat(55)}_copy`;
  await shown(`Edit · ${copy}`);
  expect(await stored()).toEqual([
    '__global__/my_notes: New',
    `__global__/${copy}: [[Foo]] [[foo]]`,
    `__global__/${long}: [[Foo]] [[foo]]`,
  ]);
});

test('a seeded line is kept, and Escape closes only the topmost while a turn runs on', async () => {
  await write('notes');
  // Holds the turn after `Working` until it is released, so that each Escape below falls within a
  // running turn.
  const reply = hold();
  view.provider.script({ steps: ['Working', reply, ' done'] });
  await view.open();
  await composer().fill('# Likes tea');
  await press('Enter');
  await expect.poll(() => field('Description').inputValue()).toBe('Likes tea');
  await button('Close').click();
  await composer().fill('Go');
  await press('Enter');
  await shown('Working');

  // The seed was taken at the first opening, so this one must show the list instead of the editor.
  await show();
  await button('Memory actions').click();
  await view.page.getByRole('menu').waitFor();
  await press('Escape');
  await view.page.getByRole('menu').waitFor({ state: 'detached' });
  await button('Add memory entry').click();
  expect(await field('Description').inputValue()).toBe('Likes tea');
  // No field is clicked first. That the text lands in the body shows where the editor puts the
  // focus.
  await view.page.keyboard.type('[[');
  await view.page.getByRole('listbox').waitFor();
  await press('Escape');
  await view.page.getByRole('listbox').waitFor({ state: 'detached' });
  expect(await field('Body').inputValue()).toBe('[[');
  // The third Escape: the first closed the menu, the second the picker, and this one closes the
  // dialog. None of them may reach the chat and cancel the turn.
  await press('Escape');
  await dialog().waitFor({ state: 'detached' });
  reply.release();
  await shown('Working done');
  expect(view.sent(chat.cancel)).toEqual([]);
});

test('an export brings everything back after "Clear all", and a type can be consolidated', async () => {
  await write('one');
  await write('two', { projectSlug: 'alpha' });
  const before = await stored();
  await open();
  async function choose(name: string): Promise<void> {
    await button('Memory actions').click();
    await view.page.getByRole('menuitem', { name }).click();
  }
  // The wait starts before the click, since the download could otherwise begin unobserved.
  const [download] = await Promise.all([view.page.waitForEvent('download'), choose('Export JSON')]);
  expect(download.suggestedFilename()).toMatch(/^oskavel-memory-\d{4}-\d\d-\d\d\.json$/);
  const exported = readFileSync(await download.path());
  await choose('Clear all');
  await answer('Clear all memory entries? This cannot be undone.', 'OK');
  await expect.poll(stored).toEqual([]);

  async function importFile(buffer: Buffer): Promise<void> {
    const [chooser] = await Promise.all([view.page.waitForEvent('filechooser'), choose('Import JSON')]);
    await chooser.setFiles({ name: 'memory.json', mimeType: 'application/json', buffer });
  }
  // Valid JSON, but not an array.
  await importFile(Buffer.from('{}'));
  await shown('Import failed: Import JSON must be an array');
  await importFile(exported);
  // The count in the label makes this click wait until both memories are imported. It also leaves
  // the `all` tab, where no consolidate button is shown.
  await button('User 2').click();
  expect(await stored()).toEqual(before);

  view.answer(workflows.run, ({ name }) => ({ runId: 'run', name }));
  await button('Consolidate').click();
  await shown('Consolidating user memory');
  expect(view.sent(workflows.run)).toMatchObject([[{ name: 'consolidate-memory', args: { type: 'user' } }]]);
});

test('a memory is deleted from its row or its editor, and the data folder is offered', async () => {
  for (const name of ['first', 'second', 'third']) await write(name, { projectSlug: 'alpha' });
  await open();
  await row('first').hover();
  await row('first').getByRole('button', { name: 'Delete' }).click();
  await answer('Delete "first"?', 'OK');
  await row('first').waitFor({ state: 'detached' });
  await row('second').click();
  await button('Delete').click();
  await answer('Delete "second"? This removes the file.', 'OK');
  // The row can be found only in the list, so deleting from the editor must have led back there.
  await row('third').waitFor();
  expect(await stored()).toEqual(['alpha/third: Old']);

  await button('Copy').click();
  await shown('Path copied');
  // The refused call is still recorded, so the last line can check which folder was asked for.
  view.refuseNext(app.openPath, 'No file manager');
  await button('Open').click();
  await shown('Could not open folder');
  expect(view.sent(app.openPath)).toEqual([[view.userData]]);
});
